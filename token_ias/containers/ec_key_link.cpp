/*
 * Finds out whether an EC key completes a container by signing a fixed text with the private half
 * and verifying it with the public one. The constructor loads the given half into a context, which
 * Completes then tries against one container after another. When the private value can't be read,
 * a signature stored with the container takes the place of a fresh one.
 */
#include "token_ias/containers/ec_key_link.h"

#include "md/card_wrapper.h"
#include "token/objects/object_attributes.h"
#include "token_ias/containers/key_checks.h"

#include <string_view>

namespace {

// Signer and verifier must use the same text. A changed text would also make the links already
// stored with containers fail.
constexpr std::string_view kLinkText = "KeyLink";

// Sets the mechanism and begins the operation anew, so one context can serve for many checks.
bool Start(CECC& key, uint64_t operation)
{
    return key.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA | DIGEST_SHA256) && key.Init(operation);
}

// An empty link proves nothing and counts as a mismatch.
bool VerifyLink(CECC& publicKey, CByteRun link)
{
    return link.size > 0 && Start(publicKey, KEY_OP_VERIFY) &&
           publicKey.Process(kLinkText.data(), kLinkText.size(), link.data, link.size);
}

bool AreLinked(CECC& privateKey, CECC& publicKey)
{
    if (!Start(privateKey, KEY_OP_SIGN) || !privateKey.Process(kLinkText.data(), kLinkText.size()))
        return false;
    // The first call asks for the size of the buffer. The second returns the length actually
    // written, and that length is what gets verified.
    std::vector<uint8_t> link(privateKey.GetOutput(nullptr));
    return VerifyLink(publicKey, {link.data(), privateKey.GetOutput(link.data())});
}

} // namespace

CEcKeyHalf::CEcKeyHalf(const CP11Object& key) : m_key(key), m_isPublic(key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY)
{
    LoadCurve(key, m_context);
    if (m_isPublic)
        LoadPoint(key, m_context, CKR_DATA_INVALID);
    else
        LoadPrivateValue(key, m_context);
}

// Cheap tests come first: the place of this half must be free, and the other half present and of
// type EC. Only then is a signature made or verified.
bool CEcKeyHalf::Completes(const CKeyContainer& container)
{
    const CP11Object* publicKey = container.GetPublicKey();
    const CP11Object* privateKey = container.GetPrivateKey();
    const CP11Object* same = m_isPublic ? publicKey : privateKey;
    const CP11Object* other = m_isPublic ? privateKey : publicKey;
    if (same != nullptr || other == nullptr || other->GetULong(CKA_KEY_TYPE) != CKK_EC)
        return false;
    return m_isPublic ? IsPublicKeyOf(*other, container) : IsPrivateKeyOf(*other);
}

bool CEcKeyHalf::IsPublicKeyOf(const CP11Object& privateKey, const CKeyContainer& container)
{
    const CByteRun value = GetRun(privateKey, CKA_VALUE);
    // Without a value there is nothing to sign with, so the stored key link has to do. A container
    // that has none doesn't match.
    if (value.size == 0)
        return VerifyLink(m_context, GetRun(container, CKA_CONTAINER_KEY_LINK));
    CECC other;
    // The other half is loaded on this key's curve, not its own, so its value or point has to pass
    // the check on that curve before anything is signed.
    LoadCurve(m_key, other);
    return other.SetAttribute(ECC_A_PRIVATE_VALUE, value.data, value.size) && other.CheckPrivateKey() &&
           AreLinked(other, m_context);
}

bool CEcKeyHalf::IsPrivateKeyOf(const CP11Object& publicKey)
{
    const CByteRun wrapped = GetRun(publicKey, CKA_EC_POINT);
    CBuffer point;
    CECC other;
    LoadCurve(m_key, other);
    return CMDWrapper::ParseEccPublicKey(wrapped.data, wrapped.size, &point) &&
           other.SetAttribute(ECC_A_PUBLIC_POINT, point.GetData(), point.GetLength()) && other.CheckPublicKey() &&
           AreLinked(m_context, other);
}
