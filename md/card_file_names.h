/// The directories and files of the card, and who may use them.
#pragma once

#include <cstddef>
#include <cstdint>

/// A name has 1 to 8 characters and a terminating zero.
constexpr size_t kCardFileNameSize = 9;
using card_file_name = char[kCardFileNameSize];

constexpr const char* kRootDirectory = nullptr;
constexpr const char* kCardIdFile = "cardid";
constexpr const char* kCacheFile = "cardcf";

/// What the card shares with programs that know it through a minidriver: the container map and the certificates.
constexpr const char* kMscpDirectory = "mscp";
constexpr const char* kContainerMapFile = "cmapfile";
constexpr const char* kRootStoreFile = "msroots";

/// What only PKCS#11 knows: data objects and further attributes of containers.
constexpr const char* kP11Directory = "bk_p11";

/// The most that a file can hold, before compression and after it.
constexpr uint64_t kMaxCardFileSize = 0xFFFE;

// Who may create files in a new directory, and delete it.
constexpr unsigned long MD_DIRECTORY_USER = 1;
constexpr unsigned long MD_DIRECTORY_ADMIN = 2;

// Who may read a new file, and who may write and delete it.
constexpr unsigned long MD_FILE_EVERYONE_READ_USER_WRITE = 1;
constexpr unsigned long MD_FILE_USER_WRITE_EXECUTE = 2;
constexpr unsigned long MD_FILE_EVERYONE_READ_ADMIN_WRITE = 3;
constexpr unsigned long MD_FILE_USER_READ_WRITE = 5;
constexpr unsigned long MD_FILE_ADMIN_READ_WRITE = 6;
