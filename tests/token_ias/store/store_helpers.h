/// What the tests of the object store share: the card's files, and faults.
#pragma once

#include "tests/md/wrapped_card.h"
#include "tests/token/fixture/object_checks.h"
#include "tests/token_ias/fixture/test_module.h"

#include <set>

// Instruction bytes, for faults.
constexpr uint8_t kReadBinary = 0xB0;
constexpr uint8_t kGetData = 0xCA; // the free memory, too
constexpr uint8_t kUpdateBinary = 0xD6;
constexpr uint8_t kCreateFile = 0xE0;
constexpr uint8_t kDeleteFile = 0xE4;

// Status words, for faults.
constexpr uint16_t kMemoryFailure = 0x6581;

/// The files of a copy of the module's card, as another program sees them after the user's login.
class CardFiles
{
public:
    explicit CardFiles(const TestModule& module);

    std::set<std::string> list(const char* directory);
    /// Decompressed; empty when it can't be read.
    Bytes read(const char* directory, const char* name);
    /// Creates the file if need be.
    void write(const char* directory, const char* name, const Bytes& content,
               unsigned long access = MD_FILE_EVERYONE_READ_USER_WRITE);
    /// From this offset on, the stored bytes get this value.
    void spoil(const char* directory, const char* name, size_t offset, uint8_t value);
    /// Only the PUK opens from now on what the rules of this directory, or of a file in it, left to any PIN. In the
    /// master file, "", everybody can still create files.
    void leaveToPuk(const char* directory, const char* name = nullptr);
    /// The flags of the container map's records.
    Bytes containerFlags();
    /// How many key slots are bound to a container.
    size_t countKeys();

    CMDWrapper& wrapper() { return m_card->wrapper(); }
    /// The copy takes the place of the module's card.
    void insertInto(TestModule& module) const;

private:
    void load(const std::string& state);

    std::optional<WrappedCard> m_card;
};

/// Has the card refuse the count-th command with this instruction among those that follow the next command of the kind
/// `after`.
void refuseAfter(RecordedCard& card, uint8_t after, uint8_t instruction, int count = 1);

/// sweepCard with the edition's card.
void sweep(TestModule& module, CardFault fault, int instruction, const std::function<CK_RV(const Session&)>& operation,
           const std::function<void(const Session&, CK_RV)>& check);

/// Takes the card out and puts it in again, without the faults that were ordered from it.
void reinsert(TestModule& module);
