/// The files of the IAS card: a master file, directories in it, and transparent files with their access rules.
#pragma once

#include "tests/card/card_command.h"
#include "tests/card/ias_access.h"

#include <map>

constexpr uint16_t kMasterFile = 0x3F00;
constexpr uint16_t kDirectoryItself = 0xFFFF; // in place of a file's identifier

class IasFiles
{
public:
    struct File
    {
        /// From file control parameters, an element 62; refuses what makes no file.
        static File parse(const Bytes& parameters, uint16_t& id);

        Bytes parameters;
        Bytes rules; // access-mode byte and conditions
        Bytes name;  // of a directory
        Bytes content;
    };
    /// By directory and file.
    using Id = std::pair<uint16_t, uint16_t>;

    IasFiles(const IasAccess& access, size_t capacity) : m_access(access), m_capacity(capacity) {}

    // Commands.
    CardAnswer select(const CardCommand& command);
    CardAnswer create(const CardCommand& command);
    CardAnswer erase(const CardCommand& command);
    CardAnswer read(const CardCommand& command);
    CardAnswer update(const CardCommand& command);

    void selectMaster() { m_current = {kMasterFile, kDirectoryItself}; }
    size_t freeBytes() const;

    // What the card does by itself, without rights.
    const std::map<Id, File>& all() const { return m_files; }
    /// From four bytes that name directory and file, and the parameters followed by the content.
    static bool load(std::map<Id, File>& files, const Bytes& id, const Bytes& saved);
    void replaceAll(std::map<Id, File> files) { m_files = std::move(files); }
    void addDirectory(uint16_t id, const Bytes& rules, const std::string& name);
    void addFile(const Id& id, const Bytes& rules, const Bytes& content);
    void overwrite(const Id& id, const Bytes& content);

private:
    bool isDirectory() const { return m_current.second == kDirectoryItself; }
    Id resolve(const CardCommand& command) const;
    File& currentFile();
    bool permits(const File& file, uint8_t mode) const;

    const IasAccess& m_access;
    const size_t m_capacity;
    std::map<Id, File> m_files;
    Id m_current{kMasterFile, kDirectoryItself};
};
