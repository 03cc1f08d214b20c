/// What the tests of the eiD token's object store share: quick keys, and a look at what the card holds.
#pragma once

#include "base/cardlib/cardlib.h"
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/object_checks.h"

// Instruction bytes, for faults.
constexpr uint8_t kInsCreateKey = 0x71;
constexpr uint8_t kInsDeleteKeys = 0x72;
constexpr uint8_t kInsReadKey = 0x74;
constexpr uint8_t kInsImportKey = 0x76;
constexpr uint8_t kInsCreateOrResize = 0xA0; // a file
constexpr uint8_t kInsWriteBlock = 0xA2;
constexpr uint8_t kInsDeleteFile = 0xA8;

constexpr char kMscp[] = "mscp";
constexpr char kVendor[] = "bk_p11";

/// Keys of 1024 bits, each made once in a program.
const TestKey& smallKey(int number);

/// For two programs at once: a card keeps one session PIN, so that the second login would end the first.
EidSetup withoutSessionPins();

/// The private key, the public key and the certificate, all with this label.
void addAll(const Session& session, const TestKey& key, const char* label, const Attributes& privateKey = {});
/// Whether the private key with this key's modulus signs; CKR_KEY_HANDLE_INVALID unless there is exactly one.
CK_RV signByModulus(const Session& session, const TestKey& key);

/// The names in a directory.
Names filesIn(const EidModule& module, const char* directory);
EidFiles::File& fileOf(const EidModule& module, const char* directory, const char* name);
/// Decompressed.
Bytes contentOf(const EidModule& module, const char* directory, const char* name);
/// Leaves the file as a write does that was interrupted before its first block.
void spoil(const EidModule& module, const char* directory, const char* name);

std::vector<container_map_record> mapOf(const EidModule& module);
void putMap(const EidModule& module, const std::vector<container_map_record>& records);
/// The flags of the map's records.
Bytes mapFlags(const EidModule& module);
using KeyIds = std::vector<EidKeys::Id>;
/// Container index and key number of each key on the card.
KeyIds keysOn(const EidModule& module);

/// Puts a card in whose container 0 has smallKey(1) for signatures and smallKey(2) for key exchange, as another program
/// leaves it: without a file of attributes.
void insertCardWithSiblings(EidModule& module);

/// The card is put in anew, as it is saved now or in this state, without the faults that were ordered from it.
void reinsert(EidModule& module, const std::string& state = "");

/// Has the card refuse, once, the count-th command with this instruction after the next one of the kind `after`.
void refuseAfter(RecordedEidCard& card, uint8_t after, uint8_t instruction, int count = 1);
