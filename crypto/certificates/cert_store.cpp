#include "crypto/certificates/cert_store.h"

#include "crypto/asn/asn_reader.h"
#include "crypto/certificates/x509.h"
#include "crypto/generation.h"

#include <cstring>

namespace {

constexpr const char* kData = "1.2.840.113549.1.7.1";
constexpr const char* kSignedData = "1.2.840.113549.1.7.2";

bool IsStore(const asn_msroots_store* store) { return store != nullptr && store->magic == kAsnStoreMagic; }

size_t Count(const asn_node* chain)
{
    size_t count = 0;
    for (; chain != nullptr; chain = chain->next)
        ++count;
    return count;
}

/// 1 for a certificate that the store shows, 0 for one that it hides, -1 on lack of memory.
int IsShown(const asn_node* certificate)
{
    return kCryptoGeneration.showsOnlyRoots ? asn_x509_is_root(certificate) : 1;
}

/// Adds a copy at the end, unless the same is there; -1 on lack of memory.
int Add(asn_node_ptr& chain, const asn_node* certificate)
{
    if (asn_node_count_equal(chain.get(), certificate) > 0)
        return 0;
    asn_node* copy = asn_node_clone(certificate);
    if (copy == nullptr)
        return -1;
    if (chain)
        asn_node_insert(asn_node_last(chain.get()), copy, false);
    else
        chain.reset(copy);
    return 1;
}

bool Read(const asn_node* file, asn_msroots_store* store)
{
    CAsnReader info(file, 0x30);
    const bool is_signed_data = asn_is_oid(info.TakeAny(), kSignedData);
    CAsnReader content(info.Take(0xA0));
    CAsnReader signed_data(content.Take(0x30));

    int32_t version = 0;
    asn_node_get_value(signed_data.Take(0x02), &version, asn_decode_int);
    const bool has_digests = signed_data.Take(0x31) != nullptr;
    const bool has_data = asn_is_oid(CAsnReader(signed_data.Take(0x30)).TakeAny(), kData);
    const asn_node* certificates = signed_data.Take(0xA0);
    const bool has_signers = signed_data.Take(0x31) != nullptr;
    if (!is_signed_data || version != 1 || !has_digests || !has_data || !has_signers || !info.IsAtEnd() ||
        !content.IsAtEnd() || !signed_data.IsAtEnd())
        return false;

    if (Count(asn_node_child(certificates)) > kMaxStoreCertificates)
        return false;
    for (const asn_node* node = asn_node_child(certificates); node != nullptr; node = node->next) {
        const int isShown = IsShown(node);
        if (isShown < 0 || Add(isShown > 0 ? store->certificates : store->hidden, node) < 0)
            return false;
    }
    return true;
}

/// The whole file; null on lack of memory.
asn_node_ptr MakeFile(const asn_msroots_store* store)
{
    const uint32_t version = 1;
    asn_node_ptr info(asn_node_new_hex("30"));
    bool made = asn_add_value(info.get(), "06", kSignedData, strlen(kSignedData)) != nullptr;
    asn_node* signed_data = asn_add(asn_add(info.get(), "A0"), "30");
    made = made && asn_add_value(signed_data, "02", &version, sizeof version) != nullptr &&
           asn_add(signed_data, "31") != nullptr &&
           asn_add_value(asn_add(signed_data, "30"), "06", kData, strlen(kData)) != nullptr;

    asn_node* certificates = made && (store->certificates || store->hidden) ? asn_add(signed_data, "A0") : nullptr;
    for (asn_node* chain : {store->certificates.get(), store->hidden.get()})
        for (asn_node* node = chain; made && node != nullptr; node = node->next)
            made = asn_node_insert(certificates, node, true, true) > 0;
    made = made && asn_add(signed_data, "31") != nullptr;
    return made ? std::move(info) : nullptr;
}

} // namespace

int asn_msroots_store_init(const void* data, uint64_t length, asn_msroots_store** store)
{
    if (store == nullptr)
        return -1;
    *store = nullptr;
    if ((data == nullptr) != (length == 0) || length > kMaxStoreSize)
        return -1;
    *store = new (std::nothrow) asn_msroots_store;
    if (*store == nullptr)
        return -1;
    if (data == nullptr)
        return 0;

    CBerElement element;
    if (!ReadBerElement(data, length, &element) || (element.size != length && !kCryptoGeneration.allowsBytesAfterStore))
        return -1;
    const asn_node_ptr file(asn_parse(data, element.size));
    return Read(file.get(), *store) ? 0 : -1;
}

int asn_msroots_store_free(asn_msroots_store* store)
{
    if (!IsStore(store))
        return -1;
    store->magic = 0;
    delete store;
    return 0;
}

int asn_msroots_store_build(const asn_msroots_store* store, uint8_t* output, uint64_t* size)
{
    if (!IsStore(store) || size == nullptr)
        return -1;
    const size_t count = Count(store->certificates.get()) + Count(store->hidden.get());
    const asn_node_ptr file = count <= kMaxStoreCertificates ? MakeFile(store) : nullptr;
    return file ? asn_write_store(file.get(), output, size) : -1;
}

int asn_write_store(const asn_node* file, uint8_t* output, uint64_t* size)
{
    return static_cast<uint64_t>(asn_encode(file)) <= kMaxStoreSize ? asn_write_sized(file, output, size) : -1;
}

int asn_msroots_store_enum(const asn_msroots_store* store, int32_t* cursor, uint8_t* output, uint64_t* size)
{
    if (!IsStore(store) || cursor == nullptr || size == nullptr || *cursor < -1)
        return -1;
    const asn_node* certificate = store->certificates.get();
    for (int32_t i = -1; i < *cursor && certificate != nullptr; ++i)
        certificate = certificate->next;
    if (certificate == nullptr)
        return 0;

    if (asn_write_sized(certificate, output, size) < 0)
        return -1;
    int left = 0;
    for (const asn_node* node = certificate; node != nullptr; node = node->next)
        ++left;
    if (output == nullptr)
        return left;
    ++*cursor;
    return left - 1;
}

int asn_msroots_store_set(asn_msroots_store* store, const void* certificate, uint64_t length)
{
    const asn_node_ptr node(asn_parse(certificate, length));
    if (!IsStore(store) || !node)
        return -1;
    const int isShown = IsShown(node.get());
    return isShown > 0 ? Add(store->certificates, node.get()) : isShown;
}

int asn_msroots_store_remove(asn_msroots_store* store, const void* certificate, uint64_t length)
{
    if (!IsStore(store) || !asn_node_ptr(asn_parse(certificate, length)))
        return -1;
    for (asn_node* node = store->certificates.get(); node != nullptr; node = node->next) {
        if (static_cast<uint64_t>(asn_encode(node)) != length)
            continue;
        uint64_t size;
        const std::unique_ptr<uint8_t[]> der = asn_make_der(node, &size);
        if (!der)
            return -1;
        if (memcmp(der.get(), certificate, size) != 0)
            continue;
        if (node == store->certificates.get()) {
            store->certificates.release();
            store->certificates.reset(node->next);
        }
        asn_node_delete(node);
        return 1;
    }
    return 0;
}
