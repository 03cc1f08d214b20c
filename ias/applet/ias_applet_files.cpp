/// Commands on the card's files.
#include "ias/applet/ias_applet.h"

#include <algorithm>

namespace {

constexpr uint16_t kMasterFile = 0x3F00;

// A command has room for offsets below this one; others travel in an element.
constexpr uint32_t kFarOffset = 0x8000;
constexpr uint32_t kLongestFile = 0x10000;
constexpr uint8_t kOffsetObject = 0x54;
constexpr uint8_t kFarDataObject = 0x53;
constexpr uint64_t kFarPiece = 200;

uint8_t high(uint32_t value) { return static_cast<uint8_t>(value >> 8); }
uint8_t low(uint32_t value) { return static_cast<uint8_t>(value); }

bool is_in_file(uint32_t offset, uint64_t length) { return offset <= kLongestFile && length <= kLongestFile - offset; }

} // namespace

bool c_ias_applet::select(const char* name, uint8_t p1, const void* target, uint64_t length, c_ias_fcp* fcp)
{
    if (target == nullptr || length == 0)
        return refuse(kScardInvalidValue);
    if (fcp == nullptr)
        return send(name, {0x00, 0xA4, p1, 0x0C, {target, length}});
    CBuffer answer;
    return send(name, {0x00, 0xA4, p1, 0x04, {target, length}, kLeAll}, &answer) &&
           check(fcp->decode(answer.GetData(), answer.GetLength()), kScardUnexpected);
}

bool c_ias_applet::select(const char* name, uint8_t p1, uint16_t id, c_ias_fcp* fcp)
{
    const uint8_t bytes[] = {high(id), low(id)};
    return select(name, p1, bytes, sizeof bytes, fcp);
}

bool c_ias_applet::select_file(uint16_t id, c_ias_fcp* fcp) { return select(__func__, 0x00, id, fcp); }

bool c_ias_applet::select_file_df(uint16_t id, c_ias_fcp* fcp) { return select(__func__, 0x02, id, fcp); }

bool c_ias_applet::select_file_name(const void* name, uint64_t length, c_ias_fcp* fcp)
{
    return select(__func__, 0x04, name, length, fcp);
}

bool c_ias_applet::select_file_path(const void* path, uint64_t length, c_ias_fcp* fcp)
{
    return select(__func__, 0x08, path, length, fcp);
}

/// Nobody knows whether every card tells of a file that is named by its path. So until one has done it, a refusal
/// counts only when the single steps end in one, too.
bool c_ias_applet::select_file_in(uint16_t directory, uint16_t id, c_ias_fcp* fcp)
{
    const bool is_in_root = directory == kMasterFile;
    const uint8_t path[] = {high(directory), low(directory), high(id), low(id)};
    const size_t start = is_in_root ? 2 : 0;
    std::optional<bool>& takes_path = m_takes_path[is_in_root];
    if (takes_path.value_or(true)) {
        c_ias_fcp unused;
        const bool selected = select_file_path(path + start, sizeof path - start, fcp != nullptr ? fcp : &unused);
        if (selected)
            takes_path = true;
        if (takes_path || get_last_sw() == 0)
            return selected;
    }
    const bool selected = select_file(kMasterFile) &&
                          (is_in_root ? select_file(id, fcp) : select_file(directory) && select_file_df(id, fcp));
    if (selected)
        takes_path = false;
    return selected;
}

bool c_ias_applet::create_file(const c_ias_fcp& fcp) { return send_object(__func__, {0x00, 0xE0, 0x00, 0x00}, fcp); }

bool c_ias_applet::delete_file(uint16_t id)
{
    return (id == 0 || select_file(id)) && send(__func__, {0x00, 0xE4, 0x00, 0x00});
}

bool c_ias_applet::read_binary(uint16_t id, uint32_t offset, uint64_t length, CBuffer& out)
{
    out.Clear();
    return select_file(id) && read_binary(offset, length, out);
}

bool c_ias_applet::read_binary(uint32_t offset, uint64_t length, CBuffer& out)
{
    out.Clear();
    if (!is_in_file(offset, length))
        return refuse(kScardInvalidValue);
    finish(0);
    while (out.GetLength() < length)
        if (!read_piece(offset + out.GetLength(), std::min(length - out.GetLength(), kIasPiece), out))
            return false;
    return true;
}

bool c_ias_applet::read_piece(uint32_t offset, uint64_t length, CBuffer& out)
{
    const int le = static_cast<int>(length);
    const bool is_far = offset >= kFarOffset;
    const uint8_t place[] = {kOffsetObject, 2, high(offset), low(offset)};
    CBuffer answer;
    const bool read = is_far ? send("read_binary", {0x00, 0xB1, 0x00, 0x00, {place, sizeof place}, le}, &answer)
                             : send("read_binary", {0x00, 0xB0, high(offset), low(offset), {}, le}, &answer);
    CByteRun data = {answer.GetData(), answer.GetLength()};
    if (is_far && data.size > 0) {
        CBerElement element;
        if (!ReadBerElement(data.data, data.size, &element) || element.octets[0] != kFarDataObject)
            return finish(kScardUnexpected);
        data = {element.value, std::min<uint64_t>(element.length, length)}; // with T=0 the card gives all it can
    }
    if (data.size > length)
        return finish(kScardUnexpected);
    out.Append(data.data, data.size);
    return read && data.size < length ? finish(kScardEof) : read;
}

bool c_ias_applet::update_binary(uint32_t offset, uint64_t length, const void* data)
{
    if (!is_in_file(offset, length) || (data == nullptr && length > 0))
        return refuse(kScardInvalidValue);
    finish(0);
    const auto* bytes = static_cast<const uint8_t*>(data);
    for (uint64_t written = 0; written < length;) {
        const uint32_t place = offset + static_cast<uint32_t>(written);
        const uint64_t piece = std::min(length - written, place < kFarOffset ? kIasPiece : kFarPiece);
        if (!write_piece(place, piece, bytes + written))
            return false;
        written += piece;
    }
    return true;
}

bool c_ias_applet::write_piece(uint32_t offset, uint64_t length, const uint8_t* data)
{
    if (offset < kFarOffset)
        return send("update_binary", {0x00, 0xD6, high(offset), low(offset), {data, length}});
    const uint8_t place[] = {kOffsetObject, 2, high(offset), low(offset), kFarDataObject};
    uint8_t size[5];
    CBuffer elements(place, sizeof place, true);
    elements.Append(size, EncodeBerLength(static_cast<uint32_t>(length), size));
    elements.Append(data, length);
    return send("update_binary", {0x00, 0xD7, 0x00, 0x00, {elements.GetData(), elements.GetLength()}});
}
