// The vendor attributes that tell of key slots, containers and keys.

#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/store/object_store.h"
#include "token_ias/variant/vendor_rows.h"

namespace {

/// The records of the kinds of keys for which `read` succeeds.
template <typename Record, typename Read>
vendor_value CollectKeyInfos(const CCardAccess& card, const Read& read)
{
    // One lock spans the queries for all kinds, so that their counts belong together.
    const CChannelLocker lock = card.Lock();
    CMDWrapper wrapper = card.MakeWrapper();
    vendor_value value;
    // Kinds are numbered from 1, up to and including the size of the table.
    for (unsigned long kind = 1; kind <= std::size(kKeyKinds); ++kind) {
        Record record{};
        // A failed query is no error; the kind just gets no record. When all of them fail, the
        // value is empty.
        if (read(wrapper, kind, record))
            AppendRecord(value, record);
    }
    return value;
}

CUSTOM_CONTAINER_INFO DescribeContainer(const CKeyContainer& container)
{
    CUSTOM_CONTAINER_INFO info = MakeContainerInfo(container);
    const CK_ULONG type = container.GetType();
    // The distance from the first type of the family is carried over, so a type one above
    // CKCT_ECDSA_224 becomes kCustomKeyEcdsa224 + 1. Both lists must run in the same order. A type
    // outside this range and the next keeps the kind from MakeContainerInfo.
    if (type >= CKCT_ECDSA_224 && type <= CKCT_ECDSA_521)
        info.keyKind = kCustomKeyEcdsa224 + (type - CKCT_ECDSA_224);
    if (type >= CKCT_ECDHE_224 && type <= CKCT_ECDHE_521)
        info.keyKind = kCustomKeyEcdhe224 + (type - CKCT_ECDHE_224);
    // Only when the length is still unknown is it taken from the certified EC point. An
    // uncompressed point has one format byte before its coordinates: on a 256-bit curve, 65 - 1 =
    // 64. Without such a point the length stays 0.
    if (info.keyBytes == 0)
        if (const CK_ULONG pointLength = GetCertifiedKeyLength(container, X509_EC_KEY))
            info.keyBytes = pointLength - 1; // the two coordinates
    return info;
}

const CP11Object& RequireObject(const vendor_request& request)
{
    // The request may come without an object, which these attributes can't do without.
    Require(request.object != nullptr, CKR_OBJECT_HANDLE_INVALID);
    return *request.object;
}

const CKeyContainer& RequireContainer(const vendor_request& request)
{
    // The lookup has to throw when it finds nothing, as its result is dereferenced at once.
    return *request.parts.store.GetContainers().findContainer(RequireObject(request).GetHandle(), ELookup::Exception);
}

} // namespace

vendor_value ReadKeyInfos(const vendor_request& request)
{
    return CollectKeyInfos<CUSTOM_KEY_INFO>(
        request.parts.card, [](CMDWrapper& wrapper, unsigned long kind, CUSTOM_KEY_INFO& info) {
            // Set before the query has succeeded, which does no harm: after a failure the whole
            // record is dropped.
            info.bits = key_kind_by_number(kind).bits;
            return wrapper.GetContainersInfo(kind, &info.containers, &info.freeContainers);
        });
}

vendor_value ReadKeyInfosEx(const vendor_request& request)
{
    return CollectKeyInfos<CUSTOM_KEY_INFO_EX>(
        request.parts.card, [](CMDWrapper& wrapper, unsigned long kind, CUSTOM_KEY_INFO_EX& info) {
            info.keys.bits = key_kind_by_number(kind).bits;
            info.isFilled = 1;
            bool isFilled = false;
            return wrapper.GetContainersInfo(kind, &info.keys.containers, &info.keys.freeContainers,
                                             &info.signatureContainers, &info.freeSignatureContainers, &isFilled);
        });
}

vendor_value ReadContainerInfos(const vendor_request& request)
{
    const CContainers::list& containers = request.parts.store.GetContainers().GetList();
    LogPrint(LOG_INFO, "Containers : %d\n", static_cast<int>(containers.size()));
    vendor_value value;
    // Containers without members are passed over, so there can be fewer records than the logged
    // count.
    for (const auto& container : containers)
        if (HasMembers(*container))
            AppendRecord(value, DescribeContainer(*container));
    return value;
}

vendor_value ReadContainerName(const vendor_request& request)
{
    return GetContainerNameValue(RequireContainer(request));
}

vendor_value ReadKeySignatureRole(const vendor_request& request)
{
    uint32_t role = ROLE_UNDEFINED;
    // A failed query is an error here, whereas isSignaturePinKey takes it for a no.
    Require(request.parts.card.MakeWrapper().GetContainerRole(RequireContainer(request).GetIndex(), &role, true),
            CKR_DEVICE_ERROR);
    // The application gets the user type for C_Login, not the card's number of the role.
    return MakeVendorValue(GetUserTypeOfRole(role));
}

vendor_value ReadKeyOrigin(const vendor_request& request)
{
    return GetStoredValue(RequireObject(request), request.attribute.type);
}
