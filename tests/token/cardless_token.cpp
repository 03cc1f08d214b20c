/*
 * Plays a token together with the card behind it, so that the token's logic can be tested without
 * a reader. The object hands itself to its base class as the parts that do the card's work, and
 * these report to Note, which logs the call and throws when a failure is set. The helpers for
 * tests go the other way: they turn attributes into entries, call the token's functions for the
 * current session and leave the results in members such as made, output and told. Whatever the
 * card is said to store is a clone that Keep puts into the token's list.
 */
#include "tests/token/cardless_token.h"

#include "token/objects/object_classes.h"
#include "token/vendor/hw_feature_object.h"
#include "token_ias/mechanism_table.h"

#include <algorithm>

const token_dialect kOtherDialect = [] {
    token_dialect dialect{};
    dialect.className = "COther";
    dialect.keyPairEntryClass = "CP11Token";
    dialect.numberMask = 0xFFFFFFFF;
    dialect.dashFailure = "%s( 0x%.8lX - %s )\n";
    dialect.secretKeyCaption = {"secret", "/secret"};
    dialect.privateKeyCaption = {"private", "/private"};
    dialect.changeCaption = {"change", "/change"};
    dialect.missingClassCode = CKR_TEMPLATE_INCONSISTENT;
    dialect.missingTypeCode = CKR_TEMPLATE_INCOMPLETE;
    dialect.maxContainerName = SIZE_MAX;
    dialect.officerAttribute = CKA_LOCAL;
    dialect.eitherTemplateMakesTokenPair = true;
    dialect.cardKeyFlag = KEY_OP_PREPARE_ONLY | 0x10000;
    return dialect;
}();

// The parts are set in the body because the filler is a member, which doesn't exist yet while the
// base class is constructed.
CCardlessToken::CCardlessToken(const token_dialect& dialect) : CP11CardToken(nullptr, dialect), m_objectFiller(dialect)
{
    setParts(*this, *this, m_objectFiller);
    BuildMechanisms();
    Open(CKS_RW_USER_FUNCTIONS);
}

void CCardlessToken::BuildMechanisms()
{
    std::vector<mechanism_row> rows = GetIasMechanisms(*this);
    // The dialect is recognized by its address, so a copy of kOtherDialect would get the full
    // table. The real one loses its elliptic curve rows and gains raw RSA.
    if (&GetDialect() == &kOtherDialect) {
        rows.erase(std::remove_if(rows.begin(), rows.end(), [](const auto& row) { return row.keyType == CKK_EC; }),
                   rows.end());
        rows.push_back({CKM_RSA_X_509, CKF_ENCRYPT | CKF_DECRYPT | CKF_SIGN | CKF_VERIFY, 512, 4096, CKK_RSA});
    }
    initMechanisms(rows);
}

// Makes the new session the current one for the helpers. Numbers follow the count of open
// sessions, so the first is 1.
void CCardlessToken::Open(CK_STATE state)
{
    session = m_sessions.GetCount() + 1;
    EXPECT_TRUE(m_sessions.PushBack(new CP11Session(this, session)));
    SetState(state);
}

// Goes past Note, so it leaves no trace in cardCalls and works even when a card failure is set.
CK_OBJECT_HANDLE CCardlessToken::AddHardwareFeature() { return Keep(std::make_unique<CHWFeatureObject>(kAllKeyKinds)); }

CK_RV CCardlessToken::Create(const Attrs& attributes)
{
    // The temporary entries live until the end of the whole expression, and so for as long as the
    // call uses their pointer.
    return Call(&Token::CreateObject, ToEntries(attributes).data(), attributes.size(), &made);
}

CK_RV CCardlessToken::Copy(CK_OBJECT_HANDLE object, const Attrs& attributes)
{
    return Call(&Token::CopyObject, object, ToEntries(attributes).data(), attributes.size(), &made);
}

CK_RV CCardlessToken::Change(CK_OBJECT_HANDLE object, const Attrs& attributes)
{
    return Call(&Token::SetAttributeValue, object, ToEntries(attributes).data(), attributes.size());
}

CK_RV CCardlessToken::Remove(CK_OBJECT_HANDLE object) { return Call(&Token::DestroyObject, object); }

CK_RV CCardlessToken::Generate(CK_MECHANISM mechanism, const Attrs& attributes)
{
    return Call(&Token::GenerateKey, &mechanism, ToEntries(attributes).data(), attributes.size(), &made);
}

CK_RV CCardlessToken::Generate(CK_MECHANISM mechanism, const Attrs& publicKey, const Attrs& privateKey)
{
    std::vector<CK_ATTRIBUTE> privateEntries = ToEntries(privateKey);
    privateEntries.reserve(1); // Java's pointer to an empty template is not null
    return Call(&Token::GenerateKeyPair, &mechanism, ToEntries(publicKey).data(), publicKey.size(),
                privateEntries.data(), privateEntries.size(), &made, &madePrivate);
}

CK_OBJECT_HANDLE CCardlessToken::Add(const Attrs& attributes)
{
    EXPECT_EQ(CKR_OK, Create(attributes));
    // Forgets the calls of the preparation, so that a test finds only those that come after it.
    cardCalls.clear();
    return made;
}

// On failure output is empty, but told keeps what the function reported. If it needs 256 bytes and
// room is 10, told can say 256 while output has none; with no room and CKR_OK, the smaller of 256
// and 0 also leaves it empty.
CK_RV CCardlessToken::Feed(Convert function, Bytes input, CK_ULONG room)
{
    output = Bytes(room); // no room is no buffer
    told = room;
    const CK_RV code = Call(function, input.data(), input.size(), output.data(), &told);
    output.resize(code == CKR_OK ? std::min(told, room) : 0);
    return code;
}

Bytes CCardlessToken::Run(Init init, Convert function, CK_MECHANISM mechanism, CK_OBJECT_HANDLE key, const Bytes& input)
{
    EXPECT_EQ(CKR_OK, Start(init, mechanism, key));
    EXPECT_EQ(CKR_OK, Feed(function, input));
    return output;
}

std::vector<CK_MECHANISM_TYPE> CCardlessToken::GetAllowed(CK_OBJECT_HANDLE key) const
{
    CK_ULONG size = 0;
    const uint8_t* list = GetObject(key)->GetBytes(CKA_ALLOWED_MECHANISMS, &size);
    // The size is in bytes: 16 of them make two mechanisms where the type has 8. Copying by bytes
    // asks no alignment of the attribute.
    std::vector<CK_MECHANISM_TYPE> allowed(size / sizeof(CK_MECHANISM_TYPE));
    std::copy_n(list, size, reinterpret_cast<uint8_t*>(allowed.data()));
    return allowed;
}

// One letter for each operation that is under way, in a fixed order: a digest and a signature give
// "DS", none gives an empty text. Decryption is "C", as "D" is taken.
std::string CCardlessToken::GetRunning() const
{
    const CP11Session& open = *GetSession(session);
    return std::string(open.DigestCtxGet() ? "D" : "") + (open.SignCtxGet() ? "S" : "") +
           (open.VerifyCtxGet() ? "V" : "") + (open.EncryptCtxGet() ? "E" : "") + (open.DecryptCtxGet() ? "C" : "");
}

void CCardlessToken::Note(const std::string& call)
{
    // Logged before the throw, so a failed call shows up too. The callers come here first, before
    // they change anything.
    cardCalls += call + ";";
    if (cardFailure != CKR_OK)
        throw CP11Exception(cardFailure);
}

/// The token's list owns the object from then on.
CK_OBJECT_HANDLE CCardlessToken::Keep(std::unique_ptr<CP11Object> object)
{
    const CK_OBJECT_HANDLE handle = nextObjectHandle();
    object->SetHandle(handle);
    // The handle has to be set before release(), after which the pointer here is null.
    EXPECT_TRUE(GetObjects().PushBack(object.release()));
    return handle;
}

// The length tells a test whether it was asked with an object (1) or without (2). The other types
// end in an exception, which for kUnanswered carries CKR_OK.
void CCardlessToken::getVendorAttribute(CP11Session&, CP11Object* object, CK_ATTRIBUTE& attribute)
{
    if (attribute.type != kAnswered)
        throw CP11Exception(attribute.type == kUnanswered ? CKR_OK : CKR_DEVICE_ERROR);
    attribute.ulValueLen = object != nullptr ? 1 : 2;
}

bool CCardlessToken::applyTokenSetting(CP11Session&, CK_ATTRIBUTE& attribute)
{
    if (attribute.type == kSetting)
        Note("setting");
    return attribute.type == kSetting;
}

void CCardlessToken::Store(CP11Object& object, const char* containerName, EStoreReason reason, CK_OBJECT_HANDLE* handle)
{
    // With a container "box" the log gets "create box;", with null just "create;".
    Note((reason == EStoreReason::Create ? "create" : "copy") +
         (containerName ? " " + std::string(containerName) : ""));
    *handle = Keep(CloneObject(object));
}

void CCardlessToken::Destroy(CP11Object& object)
{
    Note("destroy");
    // Taken off the list before it is deleted, so that the list never holds a dead pointer. The
    // caller's reference is invalid afterwards.
    RemoveObject(&object);
    delete &object;
}

void CCardlessToken::GeneratePair(CP11Object& publicKey, CP11Object& privateKey, bool showAll,
                                  CK_OBJECT_HANDLE* publicHandle, CK_OBJECT_HANDLE* privateHandle)
{
    // No keys are computed: the pair consists of clones of the two objects passed in, and showAll
    // only changes the log.
    Note(showAll ? "pair, all" : "pair, public");
    *publicHandle = Keep(CloneObject(publicKey));
    *privateHandle = Keep(CloneObject(privateKey));
}

CK_ULONG CCardlessToken::Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG)
{
    Note("sign with " + std::to_string(GetKeyHandle(key)));
    // The first call only asks for the size, the second fills the buffer. A test can then compare
    // what the card would have had to sign.
    givenToCard.resize(key.GetOutput(nullptr));
    key.GetOutput(givenToCard.data());
    // The last parameter, the room, is not looked at: the caller must provide
    // GetSignatureSize(key) bytes.
    std::fill_n(signature, GetSignatureSize(key), kCardByte);
    return GetSignatureSize(key);
}

CSecureBytes CCardlessToken::Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length)
{
    Note("decrypt with " + std::to_string(GetKeyHandle(key)));
    givenToCard.assign(cryptogram, cryptogram + length);
    // The plaintext is the same for every cryptogram; what came in can be seen only in
    // givenToCard.
    return CSecureBytes(kCardPlaintextLength, kCardByte);
}
