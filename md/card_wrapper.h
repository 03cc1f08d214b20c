/// One inserted IAS card in the vocabulary of a minidriver: PIN roles, files, key containers, signing.
#pragma once

#include "common/card_records.h"
#include "ias/card/ias_card.h"
#include "md/card_file_names.h"
#include "md/card_notify.h"
#include "md/key_origin_session.h"
#include "md/key_records.h"
#include "md/pin_factory.h"
#include "md/pins/pin_pad_context.h"
#include "md/pins/pin_quality.h"
#include "md/pins/pin_roles.h"
#include "reader/pinpad.h"

#include <ctime>
#include <functional>
#include <memory>
#include <optional>

struct md_file_path;
struct md_key_slot;
class CMDFileSystem;

constexpr uint64_t kAdminKeyLength = 24;
constexpr uint64_t kAdminChallengeLength = 8; // of the response, too

struct CMDCardFinalizer
{
    void operator()(c_ias_card* card) const;
};

/// A card object with its provider of secure messaging. CMDWrapper::Finalize releases both.
using CMDCardPtr = std::unique_ptr<c_ias_card, CMDCardFinalizer>;

enum class EStatusQuery
{
    Exact,
    /// One command, without a transaction or a check of the applet. "No" holds, since selecting another applet ends our
    /// verifications; "yes" can be that applet's answer.
    Glance,
};

/// Built on the stack around the token's card object, for one operation; what must last longer lives in the card
/// object. Unless its comment says otherwise, an operation holds a transaction of its own (they nest), never throws
/// c_ias_exception, and returns true exactly when GetLastError is 0. One thread at a time.
class CMDWrapper final : public CPinPadDataHandler
{
public:
    // All arguments are borrowed and may be null. Without a card every operation fails with kScardInvalidParameter;
    // without a factory no PIN dialog is possible; without a configuration every question is answered "no".
    explicit CMDWrapper(c_ias_card* card);
    CMDWrapper(CMDPinFactory* pinFactory, c_ias_card* card);
    CMDWrapper(CMDWrapperConfig* config, c_ias_card* card);

    CMDWrapper(const CMDWrapper&) = delete;
    CMDWrapper& operator=(const CMDWrapper&) = delete;

    /// An error number, or the CK_RV of a PIN dialog; 0 after success.
    unsigned long GetLastError() const { return m_lastError; }

    // ---- The card object ----

    /// Selects the applet and checks that the card is genuine; with `full` also reads how it was personalised. Null on
    /// failure, whose reason is only logged.
    [[nodiscard]] static CMDCardPtr Initialize(CChannel* channel, CCardConnection* connection, bool full);
    /// What a CMDCardPtr does with its card. Null is allowed.
    static void Finalize(c_ias_card* card);
    static bool IsAppletSelected(c_ias_card& card);
    /// Selects the applet when another program has selected its own.
    static bool EnsureAppletSelected(c_ias_card* card);

    /// Reads the lists of keys and files again. Leaves the last error alone.
    void ReloadCardInfo();
    /// Ends the session on the card too, by a command in plain: with `reselect` by selecting the applet. Leaves the
    /// last error alone.
    void DeactivateSecureMessaging(bool reselect);
    /// Writes the static keys into a card that has refused them, with the help of its second key set.
    [[nodiscard]] bool CorrectMutualAuth();
    /// Null for none. Returns the previous policy.
    std::unique_ptr<CMDPinPolicy> SetPinPolicy(std::unique_ptr<CMDPinPolicy> policy);

    // ---- PIN roles: what the card tells about them ----

    /// A PIN that still has the value it was delivered with is not initialised.
    [[nodiscard]] bool IsRolePinInitialized(unsigned long role, bool* initialized);
    [[nodiscard]] bool IsRoleUnblockable(unsigned long role, bool* unblockable);
    /// The card's unblocking method without its bit 0x40: the number of the PIN that unblocks this one, or 0.
    [[nodiscard]] bool GetRolePinUnblock(unsigned long role, int* method);
    /// `changed` is 0 for a PIN that must be changed before its first use. Outputs may be null.
    [[nodiscard]] bool GetRolePinInfo(unsigned long role, uint8_t* maxTries, uint8_t* triesLeft, uint8_t* usageCounter,
                                      uint8_t* unblockingCounter, uint8_t* changed);
    // These two ask the card only once in the life of the card object. 0xFF stands for a rule that is not set.
    [[nodiscard]] bool GetRolePinInfoSize(unsigned long role, uint8_t* minLength, uint8_t* maxLength);
    [[nodiscard]] bool GetRolePinPolicyInfo(unsigned long role, uint8_t* maxAdjacentChars, uint8_t* complexity1,
                                            uint8_t* complexity2);
    /// The answer, not success: false also when the card can't be asked, of which only GetLastError tells.
    [[nodiscard]] bool AuthenticatedStatus(unsigned long role, EStatusQuery query = EStatusQuery::Exact);
    /// Whether any role is authenticated.
    [[nodiscard]] bool AuthenticatedStatus();

    // ---- PIN roles: verifying and changing ----
    // `triesLeft` may be null, and is written only after a refusal: kRefusedByPolicy when that was the wrapper's own.

    /// A PIN that was never changed is changed first, in a dialog. `triesLeft` is the count before this attempt.
    [[nodiscard]] bool AuthenticateRolePin(unsigned long role, const uint8_t* pin, uint64_t length, uint8_t* triesLeft,
                                           bool secureMessaging);
    /// With `mayEndSecureMessaging` the session ends with the last authenticated role.
    bool DeauthenticateRolePin(unsigned long role, bool mayEndSecureMessaging);
    /// Leaves the role authenticated. When only that fails, the PIN is changed all the same, and the result is true.
    [[nodiscard]] bool ChangeRolePin(unsigned long role, const uint8_t* currentPin, uint64_t currentLength,
                                     const uint8_t* newPin, uint64_t newLength, uint8_t* triesLeft);
    [[nodiscard]] bool UnblockRolePin(unsigned long role, const uint8_t* unblockingPin, uint64_t unblockingLength,
                                      const uint8_t* newPin, uint64_t newLength, uint8_t* triesLeft);

    // ---- Session PINs, which stand for a PIN that was typed on the reader ----

    // These two return the answer and leave the last error alone.
    /// Whether the reader is a PIN pad and the card gives session PINs; the card object remembers for which role.
    bool DetectSessionPin();
    [[nodiscard]] bool IsSessionPinRole(unsigned long role);

    [[nodiscard]] bool AuthenticateRoleSessionPin(unsigned long role, const uint8_t* sessionPin, uint64_t length);
    /// Succeeds whatever the card answers.
    bool InvalidateRoleSessionPin(unsigned long role);

    // ---- The administrator's triple-DES key: 24 bytes; challenge and response have 8 ----

    /// False with kScardCardNotAuthenticated is the card's answer "no".
    [[nodiscard]] bool MS3DesStatus();
    [[nodiscard]] bool MS3DesChallengeGet(uint8_t* challenge, uint64_t length);
    /// The response is the last challenge, enciphered with the key.
    [[nodiscard]] bool MS3DesResponseAuthenticate(const uint8_t* response, uint64_t length);
    [[nodiscard]] bool MS3DesKeyAuthenticate(const uint8_t* key, uint64_t length);
    /// An administrator who is not authenticated yet is authenticated with this key first.
    [[nodiscard]] bool MS3DesKeyChange(const uint8_t* key, uint64_t length);
    bool MS3DesDeauthenticate();
    /// Sets a new PIN without its unblocking PIN, for an authenticated administrator. Of `triesLeft` only the policy's
    /// refusal is told.
    [[nodiscard]] bool MS3DesUnblockRolePin(unsigned long role, const uint8_t* newPin, uint64_t newLength,
                                            uint8_t* triesLeft = nullptr);

    // ---- PIN pads ----

    // `flags` are MD_PIN_FLAG_*. The context is also handed out when the card could not tell the PIN's rules.
    [[nodiscard]] bool PinPadOperationCtxInit(std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                                              unsigned long flags);
    [[nodiscard]] bool PinPadOperationCtxInit2(std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                                               unsigned long unblockRole, unsigned long flags);
    /// Lends the context to this wrapper, for the operations below.
    bool PinPadOperationCtxSet(PinPadOperationCtx* context);
    bool PinPadOperationCtxRelease(std::unique_ptr<PinPadOperationCtx> context);
    /// Copies the session PIN and returns its length; 0 when there is none, or no room for it.
    uint64_t PinPadOperationCtxGetData(uint8_t* buffer, uint64_t size) const;

    unsigned long PinPadDataInit(unsigned long operation) override;
    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) override;
    void PinPadDataFinal(unsigned long operation, const void* data, unsigned long length) override;

    // ---- Key-origin verification (KOV) ----

    /// Authenticates with the terminal's certificate, and records every command from then on. `session` is null after a
    /// failure. Version 1 leaves the CPLC data out of the record; any other means 2.
    [[nodiscard]] bool KOV_Initialize(std::unique_ptr<CMDKovSession>* session, unsigned long version);
    /// Reads the card's key-origin file into the record, and stops recording. Either argument may be null.
    [[nodiscard]] bool KOV_Finalize(CMDKovSession* session, MD_KOV_DATA* record);
    /// Stops recording. Leaves the last error alone.
    void KOV_Release(std::unique_ptr<CMDKovSession> session);
    void SetKovEnabled(bool enabled);
    bool IsKovEnabled() const;

    // ---- Files ----
    // Names have 1 to 8 characters, and their case does not count; a null directory is the root. None of these raises a
    // counter of the cache file: that is the caller's task.

    /// `role` is one of MD_DIRECTORY_*. Fails with kErrorFileExists when the name is taken; a directory that the list
    /// of files lacks is listed from then on.
    [[nodiscard]] bool CreateDirectory(const char* name, unsigned long role);
    /// Only an empty one; else it fails with kErrorDirNotEmpty.
    [[nodiscard]] bool DeleteDirectory(const char* name);
    /// `access` is one of MD_FILE_*; the PIN that it names must be verified. Fails with kErrorFileExists when the name
    /// is taken.
    [[nodiscard]] bool CreateFile(const char* directory, const char* file, uint64_t size, unsigned long access);
    /// The file is listed only when it is complete. The content is compressed where the name asks for that.
    [[nodiscard]] bool CreateFile(const char* directory, const char* file, CByteRun content, unsigned long access);
    [[nodiscard]] bool DeleteFile(const char* directory, const char* file);
    // These ask only the card's list of files. "No" is false with kScardDirNotFound or kScardFileNotFound.
    [[nodiscard]] bool ExistDirectory(const char* name);
    [[nodiscard]] bool ExistFile(const char* directory, const char* file);
    /// The names, each with a zero behind it, and one more zero at the end; nothing for an empty directory.
    [[nodiscard]] bool EnumFiles(const char* directory, CBuffer* names);
    /// The whole content, decompressed where it is stored compressed; empty after a failure.
    [[nodiscard]] bool ReadFile(const char* directory, const char* file, CBuffer* content);
    /// The first `length` bytes. A shorter file fails with kScardUnexpected.
    [[nodiscard]] bool ReadFile(const char* directory, const char* file, void* bytes, uint64_t length);
    /// Whether the card gives the content without a PIN, too. "No" is false with kScardSecurityViolation.
    [[nodiscard]] bool IsPublicFile(const char* directory, const char* file);
    /// The bytes as they stand on the card, to tell a damaged file from a failed command.
    [[nodiscard]] bool ReadStoredFile(const char* directory, const char* file, CBuffer* stored);
    /// Replaces the content of an existing file, whatever its size was. Fails with kScardWriteTooMany, and leaves the
    /// file as it was, when the content is too long for a file or for the card. An interruption leaves the old content
    /// or the new one. Only when the card has no room for both, it can leave a file that is listed but gone: reading
    /// and writing it fail with kScardFileNotFound, CreateFile and DeleteFile succeed.
    [[nodiscard]] bool WriteFile(const char* directory, const char* file, const void* data, uint64_t length);
    /// Whether a file can be deleted and made anew with `growth` more bytes. For a while that takes a second list of
    /// files. Also true when the card doesn't tell its free memory.
    [[nodiscard]] bool HasRoomToReplaceFile(uint64_t growth);
    /// How many bytes WriteFile would store: the size to create the file with. The card is not asked.
    [[nodiscard]] bool ComputeFileSize(const char* directory, const char* file, const void* data, uint64_t length,
                                       uint64_t* size);

    // ---- The cache file ----
    // `counters` are the bits of common/card_records.h.

    /// Files that everybody may read, and public keys, count as read until the end of the transaction, if the cache
    /// file is still what it was when this was last called. Otherwise they are read from the card again.
    void RecallPublicData();

    /// Reports in `changed` every counter that differs between the card and `record`, and copies into `record` those
    /// among them that `counters` names. Either pointer may be null.
    [[nodiscard]] bool ReadCacheFile(unsigned long counters, card_cache_record* record,
                                     unsigned long* changed = nullptr);
    /// Raises these counters on the card.
    [[nodiscard]] bool UpdateCacheFile(unsigned long counters);
    /// Follows every change of a PIN, while somebody is authenticated: tells other programs that the PINs they hold may
    /// be old.
    [[nodiscard]] bool TellOfChangedPin() { return UpdateCacheFile(MD_OPERATION_CHANGE_CACHE_PIN); }

    // ---- Card information ----
    // Where there are two outputs of the same kind, either may be null.

    /// The 45 bytes of the chip's life cycle, and the name of its platform without a zero; empty for an unknown one.
    [[nodiscard]] bool GetCardCPLCData(CBuffer* cplc, CBuffer* platform);
    /// Upper-case hex text; its terminating zero counts in the length.
    [[nodiscard]] bool GetCardSerialNumber(CBuffer* serial);
    /// As the card gives them, without a zero.
    [[nodiscard]] bool GetAppletInfo(CBuffer* label, CBuffer* version);
    // Without `log` these two write no entry, error or exit line.
    [[nodiscard]] bool GetAppletVersion(uint8_t* major, uint8_t* minor, uint8_t* build, bool log = true);
    [[nodiscard]] bool GetFreeMemory(uint64_t* bytes, bool log = true);
    /// The smallest and the largest key in bits, for the algorithm "RSA" or "ECC"; 0 when the card takes none.
    [[nodiscard]] bool GetKeyInfo(const char* algorithm, uint64_t* minimum, uint64_t* maximum);
    /// How many key slots of a kind (1 to 10, see kKeyKinds) the card has, and how many are free. `refresh` reads the
    /// key map first.
    [[nodiscard]] bool GetKeyInfo(unsigned long kind, uint64_t* total, uint64_t* free, bool refresh);

    // ---- Default PINs: the values that roles 1 and 2 have on delivery ----
    // On cards without them all but CardPinDefaultStateGet fail with kScardUnexpected.

    [[nodiscard]] bool CardPinDefaultIsSupported();
    [[nodiscard]] bool CardPinDefaultConstruct(unsigned long role, uint8_t (&block)[kIasPinBlock]);
    /// Verifies the role's PIN with that value, also when its first change is due. A wrong one costs a try.
    [[nodiscard]] bool CardPinDefaultVerify(unsigned long role);
    /// Notes on the card whether the role's PIN has been changed from its default value.
    [[nodiscard]] bool CardPinDefaultStateSet(unsigned long role, bool changed);
    /// Bit 1 << role for each role whose PIN still has its default value.
    [[nodiscard]] bool CardPinDefaultStateGet(unsigned long* roles);

    // ---- Key containers ----
    // One is made by GetFreeContainer, CMapCreateContainer and CreateContainerKey, in this order, and removed by
    // DestroyContainer and CMapDestroyContainer.

    /// One record for each key slot. Without an array, or with too small a one, `count` gets the number needed; else it
    /// stays as it is.
    [[nodiscard]] bool GetContainersInfo(MD_CONTAINER_INFO* containers, uint64_t* count);
    /// How many key slots of a kind (1 to 10) there are, and how many are free; 0 when the card doesn't tell.
    [[nodiscard]] bool GetContainersInfo(unsigned long kind, uint64_t* total, uint64_t* free);
    /// Also of those that the signature PIN guards.
    [[nodiscard]] bool GetContainersInfo(unsigned long kind, uint64_t* total, uint64_t* free, uint64_t* signatureTotal,
                                         uint64_t* signatureFree, bool* filled);
    // The public key. A first call finds the lengths; after Alloc a second one brings the bytes. A wrapper with a
    // configuration looks the container up in the key map as it was read last; one without reads the map first.
    [[nodiscard]] bool GetContainerValue(uint8_t index, MD_RSA_PUBLIC_KEY* key);
    [[nodiscard]] bool GetContainerValue(uint8_t index, MD_ECC_PUBLIC_KEY* key);
    /// The role whose PIN guards signing with the container's key, or else deciphering.
    [[nodiscard]] bool GetContainerRole(uint8_t index, uint32_t* role, bool sign);
    /// For the key type, size and usage asked for: a free index, a free key slot, and all that this slot allows. Fails
    /// with kScardNoKeyContainer when there is none.
    [[nodiscard]] bool GetFreeContainer(MD_CONTAINER_INFO* request);
    /// Writes the name and the key size into the container map.
    [[nodiscard]] bool CMapCreateContainer(const MD_CONTAINER_INFO* container);
    [[nodiscard]] bool CMapDestroyContainer(uint8_t index);
    // Puts a key into the slot that the key data names, and binds the slot to the container. `operation` is
    // MD_KEY_GENERATE or MD_KEY_IMPORT. `origin` may be null; it stays empty when the card keeps no record of this key.
    [[nodiscard]] bool CreateContainerKey(uint8_t index, uint32_t operation, const MD_RSA_KEY_DATA* key,
                                          MD_KOV_DATA* origin, unsigned long originVersion);
    [[nodiscard]] bool CreateContainerKey(uint8_t index, uint32_t operation, const MD_ECC_KEY_DATA* key,
                                          MD_KOV_DATA* origin, unsigned long originVersion);
    /// Frees the key slot and deletes the container's file in "bk_p11". False with kScardFileNotFound means that all
    /// went well and there was no such file.
    [[nodiscard]] bool DestroyContainer(uint8_t index);
    /// With their certificates and their records in the container map; also those that have no key.
    [[nodiscard]] bool DestroyAllContainers();

    // ---- Signing, decryption, random numbers ----
    // Input and output may be the same buffer. Without an output buffer they only tell the length needed, and ask for
    // no PIN.

    /// Signs a hash, or with "RSA_PKCS1" a block that the card pads; at most 255 bytes. The other algorithms are
    /// "RSA_PSS", "RSA_<hash>_PKCS1", "RSA_<hash>_PSS" and "ECDSA_<hash>" for SHA1, SHA224, SHA256, SHA384 and SHA512.
    /// `signatureLength` brings the size of the buffer; when that is too small it fails with kErrorMoreData. For a key
    /// that needs the signature PIN the PIN factory is asked.
    [[nodiscard]] bool SignData(uint8_t index, const char* algorithm, const void* data, uint64_t length,
                                void* signature, uint64_t* signatureLength);
    /// The card removes the padding: "RSA_PKCS1_15_PAD" or "RSA_PKCS_OEAP_<hash>". The output has room for a modulus.
    [[nodiscard]] bool DecryptData(uint8_t index, const char* mechanism, const void* data, uint64_t length,
                                   void* output, uint64_t* outputLength, uint64_t capacity);
    [[nodiscard]] bool GenerateRandom(void* buffer, uint64_t length);

    // ---- Names, encodings and records, none of which touches a card ----

    /// From the edition's tag, the token's serial number, which may be null, and the time.
    static void ConstructContainerName(const char* serial, char (&name)[kNewContainerNameSize],
                                       time_t now = time(nullptr));
    /// "cont0a", in "bk_p11".
    static void ConstructContainerFileName(uint8_t index, card_file_name& name);
    /// "kxc0a" for an exchange key, else "ksc0a"; in "mscp".
    static void ConstructCertificateFileName(uint8_t index, bool exchange, card_file_name& name);
    /// "data10", in "bk_p11".
    static void ConstructDataFileName(uint8_t index, card_file_name& name);
    static bool IsCertificateFileName(const char* directory, const char* file, uint8_t* index = nullptr);

    /// A point as CKA_EC_POINT has it: inside an OCTET STRING.
    [[nodiscard]] static bool ConstructEccPublicKey(const void* point, uint64_t length, CBuffer* der);
    [[nodiscard]] static bool ParseEccPublicKey(const void* der, uint64_t length, CBuffer* point);
    /// A curve's dotted identifier as CKA_EC_PARAMS has it.
    [[nodiscard]] static bool ConstructEccParam(const char* oid, CBuffer* der);

    // Makes room for each value that has a length and no bytes yet.
    static void Alloc(MD_ECC_PARAMS* params);
    static void Alloc(MD_ECC_PUBLIC_KEY* key);
    static void Alloc(MD_RSA_PUBLIC_KEY* key);
    // Empties a record for further use. At the end of its life it frees its values by itself.
    static void Release(MD_ECC_PARAMS* params);
    static void Release(MD_ECC_PUBLIC_KEY* key);
    static void Release(MD_RSA_PUBLIC_KEY* key);
    static void Release(MD_KOV_DATA* origin);
    /// The identifier and all six values are there.
    static bool IsComplete(const MD_ECC_PARAMS* params);
    /// The parameters are complete, and there is a point or a private value.
    static bool IsComplete(const MD_ECC_KEY_DATA* key);

private:
    // ---- The frame of an operation ----
    // An operation writes its entry line with LogEnter and returns what one of the Run functions returns. The steps,
    // and the helpers below, report failure by throwing c_ias_exception.

    using CSteps = std::function<void()>;

    /// Runs the steps on the card, keeps their error and writes the error line and the exit line.
    bool Run(const char* name, const CSteps& steps);
    /// The same for arguments that are refused before anything is sent to the card.
    bool Run(const char* name, const CSteps& checkArguments, const CSteps& steps);
    /// The same for steps that need no card.
    bool RunWithoutCard(const char* name, const CSteps& steps);

    // The parts of the frame, for operations with an exit line of their own.
    /// Keeps the error of the steps and writes the error line; true without an error.
    bool Attempt(const char* name, const CSteps& steps);
    /// Runs CheckCard and the steps in a transaction; kScardCommError when none can be had.
    void OnCard(const CSteps& steps);
    /// Writes the usual exit line and returns `result`.
    static bool Leave(const char* name, bool result);

    /// There is a card, and its applet is the selected one. Costs one command in each epoch of the connection: call it
    /// again after a PIN dialog, whose PIN pad begins a new one.
    void CheckCard();
    c_ias_applet& Applet() const { return *m_card->get_applet(); }
    bool BypassesCacheFile() const;

    // ---- Steps that several subjects share ----

    /// Makes sure that secure messaging runs, and repairs the card's static keys if that is what it takes.
    /// kScardUnexpected without a provider. A failure is also told to `notify` (OnSignDataEnd), which may be null.
    void PrepareSecureChannel(CMDNotify* notify);
    static bool SelectApplet(c_ias_applet& applet);

    void ReadPinObject(uint8_t reference, c_ias_applet_pin& pin);
    /// Whether the PIN still has to be changed before its first use.
    static bool NeedsFirstChange(uint8_t reference, const c_ias_applet_pin& pin);
    /// Has the user change such a PIN. Returns the new one; nothing when it was changed on the reader's PIN pad.
    /// `flags` are added to the request: MD_PIN_FLAG_PINPAD or 0.
    CSecureBytes RunFirstChange(unsigned long role, unsigned long flags, bool secureMessaging = true,
                                uint8_t* triesLeft = nullptr);

    // ---- Steps of the core and the PIN operations ----

    void CreatePinPolicy();
    /// Before a secret is sent by an operation that takes secure messaging as it finds it: begins a new session in
    /// place of a lost one.
    void RestoreSecureChannel();
    /// For a command that counts as secret, with a value that is not: it goes out although the session is lost.
    void SendEvenInPlain(const CSteps& send);
    void RewriteStaticKeys();

    // Run, for an operation on a role: the steps receive its PIN object.
    using CPinSteps = std::function<void(const c_ias_applet_pin&)>;
    bool RunOnPin(const char* name, unsigned long role, const CPinSteps& steps);
    bool RunOnPin(const char* name, unsigned long role, const CSteps& checkArguments, const CPinSteps& steps);
    /// For values that never change: the card object keeps the PIN object.
    bool RunOnKnownPin(const char* name, unsigned long role, const CPinSteps& steps);

    /// Has the PIN changed first if it never was. Empty when that was done on the PIN pad, where its value stays.
    CSecureBytes MakeUnblockingBlock(uint8_t reference, CByteRun value, uint8_t* triesLeft);
    void VerifyPinBlock(unsigned long role, const CSecureBytes& block, uint8_t triesBefore, uint8_t* triesLeft);
    /// For a command that gives the card a PIN. Reports the tries that the card tells, and logs why it refused a new
    /// PIN.
    void RequirePinAccepted(bool accepted, uint8_t* triesLeft);
    static void RequirePolicy(bool accepted, uint8_t* triesLeft);
    static void RequireRole(unsigned long role);

    bool CreatePinPadContext(const char* name, std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                             std::optional<unsigned long> unblockRole, unsigned long flags);
    /// Whether the role's PIN is padded with the pattern; `error` receives a failure to find that out.
    bool NeedsPaddingPattern(unsigned long role, unsigned long* error);

    // ---- Steps of the file operations ----

    /// Reads the card's list of files.
    CMDFileSystem OpenFileSystem();
    /// Creates a file of this size and lists it. `content` is written as it is, or null.
    void AddFile(const md_file_path& path, uint16_t size, const void* content, unsigned long access);
    bool ReadWholeFile(const char* name, const char* directory, const char* file, CBuffer* content, bool decompress);
    /// Like Run; without `log` it writes nothing.
    bool RunQuietly(const char* name, bool log, const CSteps& steps);
    bool UsesDefaultPins() const;

    // ---- Steps of the container and key operations ----

    bool RefreshesKeyMap() const { return m_config == nullptr || BypassesCacheFile(); }
    /// False, and `content` empty, when the card has no container map.
    bool ReadContainerMap(CBuffer& content);
    void WriteContainerMap(const CBuffer& content);
    uint8_t FindFreeContainerIndex();

    /// CreateContainerKey for either kind of key; `nobodyLine` is logged when nobody is authenticated.
    template <typename KeyData>
    bool FillContainer(uint8_t index, uint32_t operation, const KeyData* key, MD_KOV_DATA* origin,
                       unsigned long originVersion, const char* nobodyLine);

    /// Has the PIN of a signature key changed and verified, as far as that is needed. Returns the card's
    /// e_ias_sign_pin_state.
    uint8_t PrepareSignaturePin(const md_key_slot& slot);
    void AskForSignaturePin(unsigned long role);

    c_ias_card* const m_card;
    CMDPinFactory* m_pinFactory = nullptr;
    CMDWrapperConfig* m_config = nullptr;
    PinPadOperationCtx* m_pinPadContext = nullptr;
    std::unique_ptr<CMDPinPolicy> m_pinPolicy;
    unsigned long m_lastError = 0;
};

/// For an operation of the wrapper that another one can't go on without.
inline void require_ias(bool done, const CMDWrapper& wrapper) { require_ias(done, wrapper.GetLastError()); }
