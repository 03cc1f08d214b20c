/// The directories and files of the eiD card. The card stores bytes; the host compresses them and adds the checksum.
#pragma once

#include "tests/card/card_command.h"
#include "tests/card/eid/eid_pins.h"

class EidFiles
{
public:
    struct File
    {
        uint8_t access = 0;
        size_t capacity = 0;
        size_t plainLength = 0; // before the host compressed it
        Bytes stored;
    };
    /// Directories and files are named by 8 bytes; the root by zeros.
    using Directory = std::map<Bytes, File>;

    static constexpr uint8_t kPublic = 0x3D;

    /// With the directories and files that every card has.
    EidFiles(size_t memory, const EidPins& pins);

    CardAnswer create(const CardCommand& command); // also sets the lengths of a file and opens it for writing
    CardAnswer write(const CardCommand& command);
    CardAnswer read(const CardCommand& command);
    CardAnswer remove(const CardCommand& command);
    CardAnswer describe(const CardCommand& command); // a file, or the names in a directory

    /// As three bytes.
    Bytes freeMemory() const;

    /// While the card is being emptied, anybody may create, write and delete files.
    void setRecycling(bool isRecycling) { m_isRecycling = isRecycling; }
    /// As after a reset.
    void forget();

    /// Puts an uncompressed public file with its checksum on the card.
    void put(const std::string& directory, const std::string& name, const Bytes& content);
    /// Null when there is no such file. Tests may look at it, and damage it.
    File* find(const std::string& directory, const std::string& name);
    const std::map<Bytes, Directory>& all() const { return m_directories; }

    static Bytes save(const File& file);
    void removeAll() { m_directories = {{Bytes(8), {}}}; }
    /// The name is that of a directory, or those of a directory and its file.
    bool load(const Bytes& name, const Bytes& saved);

private:
    struct Writing
    {
        Bytes path;
        size_t offset;
    };

    Directory& directoryAt(const Bytes& path);
    File& fileAt(const Bytes& path);
    void demandChangeRight() const;
    void demandReadRight(const File& file) const;
    void resize(const Bytes& data, bool keepsCapacity);
    size_t freeBytes() const;

    const size_t m_memory;
    const EidPins& m_pins;
    std::map<Bytes, Directory> m_directories;
    std::optional<Writing> m_writing;
    bool m_isRecycling = false;
};
