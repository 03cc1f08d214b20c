// The searches in the container list that depend on this card's kinds of keys.

#include "md/card_wrapper.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/template.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/containers/containers.h"
#include "token_ias/containers/key_checks.h"

// Keys are matched by their public value. An EC private key first has its point computed, so one
// test serves both halves of a pair, while an RSA key goes through the attribute search with its
// modulus and public exponent.
CKeyContainer* CContainers::findContainer(const CP11Object& key, ELookup mode) const
{
    return CLogFrame("CP11TokenIAS::findContainer", "%p,%s", static_cast<const void*>(&key), NameLookup(mode)).Run([&] {
        const bool isPublic = key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY;
        if (key.GetULong(CKA_KEY_TYPE) == CKK_EC) {
            const std::vector<uint8_t> point = GetPublicPoint(key);
            return findFirst(mode, [&](const CKeyContainer& container) {
                const CP11Object* publicKey = container.GetPublicKey();
                const bool isTaken = isPublic && publicKey != nullptr && IsVisible(*publicKey, true);
                // A public key looks at containers on the card and a private key at those in
                // memory, hence the comparison of the two flags. A public key already in the
                // container blocks it only if IsVisible accepts that object.
                return isPublic == container.IsOnCard() && !isTaken && container.HasPublicValue(point);
            });
        }
        CP11Template attributes;
        AddRsaKeyToSearch(attributes, GetRun(key, CKA_MODULUS), GetRun(key, CKA_PUBLIC_EXPONENT));
        CKeyContainer* found =
            isPublic ? findContainer({attributes, nullptr, kNoVisiblePublicKey, EContainerPlace::Any})
                     : findContainer({attributes, nullptr, kNoVisiblePrivateKey, EContainerPlace::Memory});
        // The RSA searches above are not told the mode, so a miss becomes an error here. For EC
        // keys findFirst gets the mode itself.
        Require(found != nullptr || mode == ELookup::Silent, CKR_OBJECT_HANDLE_INVALID);
        return found;
    });
}

CKeyContainer* CContainers::findPairedContainer(const CKeyContainer& container) const
{
    // The pair shares an index on the card, which a container in memory does not have.
    if (!container.IsOnCard())
        return nullptr;
    return findContainer(container.GetIndex(), getPairedContainerType(container.GetType()), ELookup::Silent);
}

bool CContainers::addEcKey(CP11Template& attributes, const std::vector<uint8_t>& point) const
{
    // Key objects hold CKA_EC_POINT in its wrapped form, so a bare point has to be wrapped before
    // it can be compared with theirs.
    CBuffer wrapped;
    Require(CMDWrapper::ConstructEccPublicKey(point.data(), point.size(), &wrapped), CKR_ATTRIBUTE_VALUE_INVALID);
    AddToSearch(attributes, CKA_KEY_TYPE, CKK_EC);
    AddToSearch(attributes, CKA_EC_POINT, {wrapped.GetData(), wrapped.GetLength()});
    return true;
}
