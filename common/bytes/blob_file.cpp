/// A blob that comes from a file or goes to one.
#include "common/bytes/blob.h"

bool CBlob::LoadFromFile(const char* path)
{
    FILE* file = path != nullptr ? fopen(path, "rbe") : nullptr;
    if (file == nullptr)
        return false;
    const bool done = ReadFromFile(file);
    fclose(file);
    return done;
}

bool CBlob::ReadFromFile(FILE* file, int64_t size)
{
    const int64_t start = file != nullptr ? ftello(file) : -1;
    if (start < 0 || size < -1)
        return false;
    if (size == -1) {
        if (fseeko(file, 0, SEEK_END) != 0)
            return false;
        size = ftello(file) - start;
        if (fseeko(file, start, SEEK_SET) != 0)
            return false;
    }
    if (size < 0 || size > UINT32_MAX)
        return false;
    CByteBlock next;
    if (size > 0) {
        const auto wanted = static_cast<size_t>(size);
        if (!next.Resize(wanted) || fread(next.GetData(), 1, wanted, file) != wanted)
            return false;
    }
    Adopt(next);
    return true;
}

bool CBlob::SaveToFile(const char* path) const
{
    FILE* file = path != nullptr ? fopen(path, "wbe") : nullptr;
    if (file == nullptr)
        return false;
    const bool written = WriteToFile(file);
    return fclose(file) == 0 && written; // the last bytes leave only now
}

bool CBlob::WriteToFile(FILE* file) const
{
    return file != nullptr && (GetLength() == 0 || fwrite(GetData(), 1, GetLength(), file) == GetLength());
}
