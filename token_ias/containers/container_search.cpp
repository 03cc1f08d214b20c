// The searches in the container list that depend on this card's kinds of keys.

#include "md/card_wrapper.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/template.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/containers/containers.h"
#include "token_ias/containers/ec_key_link.h"

CKeyContainer* CContainers::findContainer(const CP11Object& key, ELookup mode) const
{
    return CLogFrame("CP11TokenIAS::findContainer", "%p,%s", static_cast<const void*>(&key), NameLookup(mode)).Run([&] {
        if (key.GetULong(CKA_KEY_TYPE) == CKK_EC) {
            CEcKeyHalf half(key);
            return findFirst(mode, [&](const CKeyContainer& container) { return half.Completes(container); });
        }
        CP11Template attributes;
        AddRsaKeyToSearch(attributes, GetRun(key, CKA_MODULUS), GetRun(key, CKA_PUBLIC_EXPONENT));
        CKeyContainer* found =
            key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY
                ? findContainer({attributes, nullptr, kNoVisiblePublicKey, EContainerPlace::Any})
                : findContainer({attributes, nullptr, kNoVisiblePrivateKey, EContainerPlace::Memory});
        Require(found != nullptr || mode == ELookup::Silent, CKR_OBJECT_HANDLE_INVALID);
        return found;
    });
}

CKeyContainer* CContainers::findPairedContainer(const CKeyContainer& container) const
{
    if (!container.IsOnCard())
        return nullptr;
    return findContainer(container.GetIndex(), getPairedContainerType(container.GetType()), ELookup::Silent);
}

bool CContainers::addEcKey(CP11Template& attributes, const std::vector<uint8_t>& point) const
{
    CBuffer wrapped;
    Require(CMDWrapper::ConstructEccPublicKey(point.data(), point.size(), &wrapped), CKR_ATTRIBUTE_VALUE_INVALID);
    AddToSearch(attributes, CKA_KEY_TYPE, CKK_EC);
    AddToSearch(attributes, CKA_EC_POINT, {wrapped.GetData(), wrapped.GetLength()});
    return true;
}
