/// What the tests of the object store share: templates, a picture of all objects, and the card's files.
#pragma once

#include "tests/md/wrapped_card.h"
#include "tests/token_ias/fixture/test_module.h"

#include <set>

// Instruction bytes, for faults.
constexpr uint8_t kReadBinary = 0xB0;
constexpr uint8_t kUpdateBinary = 0xD6;
constexpr uint8_t kCreateFile = 0xE0;
constexpr uint8_t kDeleteFile = 0xE4;

// Status words, for faults.
constexpr uint16_t kMemoryFailure = 0x6581;
constexpr uint16_t kNoDiagnosis = 0x6F00;

Attributes dataObject(const std::string& label, const Bytes& value, bool isPrivate = false);
/// A certificate for a new key, which is not on the card.
Attributes foreignCertificate(const char* label, CertificateKind kind);
Bytes valueIn(const Attributes& attributes, CK_ATTRIBUTE_TYPE type = CKA_VALUE);
/// Bytes that do not compress.
Bytes noise(size_t length);

/// By "class label", such as "private rsa", what an application can read of each object, without its handle: a line for
/// each attribute, a long value by its hash.
using Picture = std::multiset<std::pair<std::string, std::string>>;
Picture pictureOf(const Session& session);
using Names = std::multiset<std::string>;
/// "Class label" of each object.
Names namesOf(const Session& session);
/// Starts the module anew, expects the user to see the same objects as this session does, and returns the new session.
Session expectSameAfterRestart(TestModule& module, const Session& session);

/// Whether the private key of this label signs for the certificate or public key that `key` stands for.
CK_RV signWith(const Session& session, const char* label, const TestKey& key);
/// The same with the public key of this label.
CK_RV signWith(const Session& session, const char* label);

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

/// Runs the operation once for each of its commands with this instruction, or kAnyIns, and lets the fault strike there.
/// Each run begins with the card as it is now and a login of the user; `check` gets its session and its code.
void sweep(TestModule& module, CardFault fault, int instruction, const std::function<CK_RV(const Session&)>& operation,
           const std::function<void(const Session&, CK_RV)>& check);

/// Takes the card out and puts it in again, without the faults that were ordered from it.
void reinsert(TestModule& module);
