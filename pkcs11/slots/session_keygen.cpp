// Session keys and key pairs, generated in software.

#include "crypto/asn/asn_node.h"
#include "crypto/digest.h"
#include "crypto/keys/ecc_key.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/objects/ec_domain.h"
#include "pkcs11/objects/rsa_components.h"
#include "pkcs11/objects/secret_key_types.h"
#include "pkcs11/slots/session.h"

#include <optional>

namespace {

// Turns the code of the context's last failure into an exception, so it must be called before the
// context is used for anything else.
[[noreturn]] void ThrowLastError(const CKeyContext& context) { throw CP11Exception(context.GetLastError()); }

CSecureBytes ReadKeyAttribute(CKeyContext& context, uint64_t id)
{
    uint64_t length = 0;
    // Without a buffer the call only reports the length, by which the value is then allocated.
    if (!context.GetAttribute(id, nullptr, &length))
        ThrowLastError(context);
    CSecureBytes value(length);
    if (!context.GetAttribute(id, value.data(), &length))
        ThrowLastError(context);
    // The second call may report fewer bytes than the first; the value is cut to what was really
    // written.
    value.resize(length);
    return value;
}

void DumpRefusedValue(const CP11Object& key, CK_ATTRIBUTE_TYPE type, const void* value, CK_ULONG length)
{
    // Optional, so that the indent exists only when the log style asks for it, and then lasts
    // until the dump is done.
    std::optional<CLogIndent> deeper;
    if (kLogStyle.indentsRefusedKeyParts)
        deeper.emplace();
    DumpAttributeValue(LOG_DATA, type, key.GetULong(CKA_CLASS), value, length);
}

/// Writes a generated value; a refusal is logged with what may be shown of it.
void Store(CP11Object& key, CK_ATTRIBUTE_TYPE type, const CSecureBytes& value, const char* refusal,
           CK_RV code = CKR_GENERAL_ERROR)
{
    // Both kinds of refusal meet below: when SetBytes returns false the given code is thrown, and
    // when it throws, that exception's own code.
    CK_RV thrown = code;
    try {
        if (key.SetBytes(type, value.data(), value.size()))
            return;
    } catch (const CP11Exception& e) {
        thrown = e.GetCode();
    }
    // Tested first, so that names and dumps are prepared only when a log is written. The exception
    // follows in either case.
    if (IsLogging()) {
        LogPrint(LOG_ERROR, refusal, GetCkaName(type));
        DumpRefusedValue(key, type, value.data(), value.size());
    }
    throw CP11Exception(thrown);
}

// Big-endian 65537, that is 1 * 65536 + 0 * 256 + 1. It is used when the public template names no
// exponent.
constexpr uint8_t kDefaultPublicExponent[] = {0x01, 0x00, 0x01};
// This format and the next must keep exactly one %s, because Store and ReadComponent pass a single
// name.
constexpr char kBadValue[] = "Bad attribute value [ %s ] :\n";
constexpr char kCanNotSet[] = "Can not set attribute value [ %s ] :\n";

/// Reads a generated component by its name in the log.
CSecureBytes ReadComponent(CKeyContext& context, uint64_t id, const char* name)
{
    try {
        return ReadKeyAttribute(context, id);
    } catch (const CP11Exception&) {
        // Only adds the name to the log; the exception goes on with its code unchanged.
        LogPrint(LOG_ERROR, kBadValue, name);
        throw;
    }
}

CSecureBytes GetIdentifier(const CP11Object& key)
{
    CK_ULONG length = 0;
    // Without an identifier the length stays 0 and the result is empty, which FillIdentifiers
    // takes as not given.
    const uint8_t* id = key.GetBytes(CKA_ID, &length);
    return CSecureBytes(id, id + length);
}

/// A key that was given no identifier takes the other one's, or else the usual one, if there is any.
void FillIdentifiers(CP11Object& publicKey, CP11Object& privateKey, CSecureBytes usual)
{
    // If only the public key has identifier 01, usual becomes 01 and the private key receives it
    // below. If both have one, nothing is written, even when they differ. If neither has one, the
    // usual value goes to both, unless it is empty too.
    for (const CP11Object* key : {&privateKey, &publicKey})
        if (CSecureBytes id = GetIdentifier(*key); !id.empty())
            usual = std::move(id);
    for (CP11Object* key : {&publicKey, &privateKey})
        if (!usual.empty() && GetIdentifier(*key).empty())
            Store(*key, CKA_ID, usual, kCanNotSet);
}

void GenerateRsa(CP11Object& publicKey, CP11Object& privateKey)
{
    CRSA context;
    // The size of the pair comes from the public template alone.
    CK_ULONG bits = publicKey.GetULong(CKA_MODULUS_BITS);
    if (!context.SetParam(RSA_P_MODULUS_BITS, bits)) {
        LogPrint(LOG_ERROR, "Bad attribute value [ CKA_MODULUS_BITS ] :\n");
        // Lives until the exception leaves the block, so only the refused number is indented.
        CLogIndent indent;
        LogPrint(LOG_DATA, "0x%.8lx ( %d )\n", bits, static_cast<int>(bits));
        ThrowLastError(context);
    }

    CK_ULONG length = 0;
    const uint8_t* exponent = publicKey.GetBytes(CKA_PUBLIC_EXPONENT, &length);
    // A missing and an empty exponent are treated alike.
    if (exponent == nullptr || length == 0) {
        exponent = kDefaultPublicExponent;
        length = sizeof kDefaultPublicExponent;
    }
    if (!context.SetAttribute(RSA_A_PUBLIC_EXPONENT, exponent, length)) {
        LogPrint(LOG_ERROR, "Bad attribute value [ RSA_A_PUBLIC_EXPONENT ] :\n");
        DumpRefusedValue(publicKey, CKA_PUBLIC_EXPONENT, exponent, length);
        ThrowLastError(context);
    }

    if (!context.GenerateKey()) {
        LogPrint(LOG_ERROR, "RSA key generation has failed.\n");
        ThrowLastError(context);
    }

    // The order of the table matters: its first kPublicRsaComponents entries go into both keys,
    // the rest into the private key only. A private component moved to the front would end up in
    // the public object.
    for (size_t i = 0; i < std::size(kRsaComponents); ++i) {
        const rsa_component& component = kRsaComponents[i];
        CSecureBytes value = ReadComponent(context, component.keyAttribute, component.name);
        if (i < kPublicRsaComponents)
            Store(publicKey, component.attribute, value, kBadValue);
        Store(privateKey, component.attribute, value, kBadValue);
    }
    // RSA has no usual identifier, so when neither template gives one, both keys stay without.
    FillIdentifiers(publicKey, privateKey, {});
}

/// The point as CKA_EC_POINT holds it: an OCTET STRING.
CSecureBytes WrapPoint(const CSecureBytes& point)
{
    // Hex 04 is the tag of an OCTET STRING, not the first byte of the point. An uncompressed P-256
    // point of 65 bytes becomes 04 41 followed by the point, 67 bytes in all.
    asn_node_ptr node(asn_node_new_hex("04", point.data(), point.size()));
    // The first call only measures; the second one, below, writes into a buffer of that size.
    int length = asn_encode(node.get());
    if (length <= 0)
        throw CP11Exception(CKR_HOST_MEMORY);
    CSecureBytes wrapped(length);
    asn_encode(node.get(), false, wrapped.data());
    return wrapped;
}

void GenerateEcc(CP11Object& publicKey, CP11Object& privateKey)
{
    CK_ULONG length = 0;
    const uint8_t* params = publicKey.GetBytes(CKA_EC_PARAMS, &length);
    // The curve has no default, so generation can't start without parameters.
    if (params == nullptr)
        throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
    CECC context;
    LoadEcDomain(params, length, context);
    if (!context.GenerateKey()) {
        LogPrint(LOG_ERROR, "ECC key generation has failed.\n");
        ThrowLastError(context);
    }

    CSecureBytes point = ReadComponent(context, ECC_A_PUBLIC_POINT, "ECC_A_PUBLIC_POINT");
    // Hashes the bare point, before WrapPoint adds tag and length. The 20 bytes of SHA-1 become
    // the identifier of both keys if neither template gives one.
    CSHA1 digest(point.data(), point.size());
    // Asked without a buffer, the digest gives its length, which sizes the identifier for the call
    // that fills it.
    CSecureBytes id(digest.GetResult(nullptr, DIGEST_FORMAT_RAW));
    digest.GetResult(id.data(), DIGEST_FORMAT_RAW);

    Store(publicKey, CKA_EC_POINT, WrapPoint(point), kCanNotSet);
    FillIdentifiers(publicKey, privateKey, id);
    // The private key takes over the curve of the public template. params comes from the public
    // key, so its CKA_EC_PARAMS must not be rewritten before this copy.
    Store(privateKey, CKA_EC_PARAMS, CSecureBytes(params, params + length), kCanNotSet, CKR_HOST_MEMORY);
    Store(privateKey, CKA_VALUE, ReadComponent(context, ECC_A_PRIVATE_VALUE, "ECC_A_PRIVATE_VALUE"), kBadValue);
}

} // namespace

void CP11Session::GenerateKey(std::unique_ptr<CP11Object>& key, CK_OBJECT_HANDLE handle)
{
    CLogFrame("CP11Session::GenerateKey", "%p,0x%.8lx", static_cast<void*>(key.get()), handle).Run([&] {
        // Throws for a type that has no row, so the row's functions can be used without further
        // tests.
        const secret_key_type& type = GetSecretKeyType(key->GetULong(CKA_KEY_TYPE));
        std::unique_ptr<CKeySymetric> context = type.make();
        // The length comes from the template in bytes, and a refusal by the key is reported as a
        // wrong size.
        if (!context->GenerateKey(key->GetULong(CKA_VALUE_LEN)))
            throw CP11Exception(CKR_KEY_SIZE_RANGE);
        CSecureBytes value = ReadKeyAttribute(*context, SYM_A_VALUE);

        // A copy, because pValue is no pointer to const while the row is const.
        CK_MECHANISM_TYPE generator = type.generator;
        CK_ATTRIBUTE attribute = {CKA_KEY_GEN_MECHANISM, &generator, sizeof generator};
        // Written as the token, so the rule is tested for P11_SET_INTERNAL and not for what an
        // application may do.
        key->SetAttribute(&attribute, P11_SET_INTERNAL);
        key->SetBytes(CKA_VALUE, value.data(), value.size());

        // Computed with the context that still holds the new key, before the object is pushed, so
        // a failure here leaves the object with the caller.
        CSecureBytes checkValue = ComputeCheckValue(*context);
        if (!key->SetBytes(CKA_CHECK_VALUE, checkValue.data(), checkValue.size()))
            throw CP11Exception(CKR_GENERAL_ERROR);

        // PushObject empties the unique_ptr, so the log line needs its own pointer.
        CP11Object* pushed = key.get();
        PushObject(key, handle);
        if (IsLogging())
            LogPrint(LOG_INFO, "%s public key(%p) handle :( 0x%.8lx )\n", GetCkkName(type.keyType),
                     static_cast<void*>(pushed), handle);
    });
}

void CP11Session::GenerateKeyPair(std::unique_ptr<CP11Object>& publicKey, std::unique_ptr<CP11Object>& privateKey,
                                  CK_OBJECT_HANDLE publicHandle, CK_OBJECT_HANDLE privateHandle)
{
    // Kept apart because PushObject empties both unique_ptrs, while the log and the undoing below
    // still need the addresses.
    CP11Object* generatedPublic = publicKey.get();
    CP11Object* generatedPrivate = privateKey.get();
    CLogFrame("CP11Session::GenerateKeyPair", "%p,%p,0x%.8lx,0x%.8lx", static_cast<void*>(generatedPublic),
              static_cast<void*>(generatedPrivate), publicHandle, privateHandle)
        .Run([&] {
            CK_KEY_TYPE keyType = publicKey->GetULong(CKA_KEY_TYPE);
            // Two templates describe the pair, and they must agree before either is filled.
            if (keyType != privateKey->GetULong(CKA_KEY_TYPE))
                throw CP11Exception(CKR_KEY_TYPE_INCONSISTENT);
            // Both, before the first is pushed: a pair comes whole or not at all.
            RequireSessionObject(publicKey.get());
            RequireSessionObject(privateKey.get());

            // Both objects are filled completely before the first push, so a failed generation
            // adds nothing to the session.
            if (keyType == CKK_RSA)
                GenerateRsa(*publicKey, *privateKey);
            else if (keyType == CKK_EC)
                GenerateEcc(*publicKey, *privateKey);
            else
                throw CP11Exception(CKR_KEY_TYPE_INCONSISTENT);

            PushObject(publicKey, publicHandle);
            try {
                PushObject(privateKey, privateHandle);
            } catch (const CP11Exception&) {
                // The public key already belongs to the session, so it is removed and deleted
                // there, and publicKey stays empty. The private key is still the caller's.
                DestroyObject(generatedPublic);
                throw;
            }
            // Other key types were refused above, so whatever isn't RSA is EC here.
            const char* algorithm = keyType == CKK_RSA ? "RSA" : "ECC";
            LogPrint(LOG_INFO, "%s public key(%p) handle  :( 0x%.8lx )\n", algorithm,
                     static_cast<void*>(generatedPublic), publicHandle);
            LogPrint(LOG_INFO, "%s private key(%p) handle :( 0x%.8lx )\n", algorithm,
                     static_cast<void*>(generatedPrivate), privateHandle);
        });
}
