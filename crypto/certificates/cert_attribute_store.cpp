#include "crypto/certificates/cert_attribute_store.h"

#include "crypto/asn/asn_reader.h"
#include "crypto/certificates/x509_internal.h"

#include <algorithm>

namespace {

using entry = asn_msroots_attribute_store::entry;

bool IsStore(const asn_msroots_attribute_store* store) { return store != nullptr && store->magic == kAsnStoreMagic; }

/// Adds copies of the two; false without a key, room or memory.
bool Add(asn_msroots_attribute_store* store, const asn_node* key, const asn_node* attributes)
{
    if (store->entries.size() == kMaxStoreCertificates)
        return false;
    try {
        entry added{asn_node_ptr(asn_node_clone(key)), asn_node_ptr(asn_node_clone(attributes))};
        if (!added.key || !added.attributes)
            return false;
        store->entries.push_back(std::move(added));
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

bool Read(const asn_node* file, asn_msroots_attribute_store* store)
{
    CAsnReader entries(file);
    while (const asn_node* node = entries.TakeAny()) {
        CAsnReader parts(node, 0x30);
        const asn_node* key = parts.Take(0x30);
        const asn_node* attributes = parts.TakeAny();
        if (key == nullptr || attributes == nullptr || !Add(store, key, attributes))
            return false;
    }
    return file != nullptr;
}

/// What the store keeps the certificate's attributes under; null when it is no certificate.
asn_node_ptr MakeKey(const void* certificate, uint64_t length)
{
    asn_x509* parsed;
    if (asn_x509_init(certificate, length, &parsed) != 0)
        return nullptr;
    return asn_node_ptr(asn_x509_issuer_and_serial(*asn_x509_ptr(parsed)));
}

/// 1 with the entry of the certificate, 0 without, -1 on error. An empty store doesn't look at the certificate.
int Find(const asn_msroots_attribute_store* store, const void* certificate, uint64_t length, size_t* index)
{
    if (!IsStore(store))
        return -1;
    if (store->entries.empty())
        return 0;
    const asn_node_ptr key = MakeKey(certificate, length);
    if (!key)
        return -1;
    for (*index = 0; *index < store->entries.size(); ++*index)
        if (asn_node_compare(store->entries[*index].key.get(), key.get()) == 0)
            return 1;
    return 0;
}

bool IsKeyOf(const entry& e, const asn_node* certificate)
{
    CAsnReader key(e.key.get());
    const asn_node* issuer = key.TakeAny();
    const asn_node* serial = key.TakeAny();

    CAsnReader fields(asn_node_child(certificate));
    fields.Take(0xA0); // the version
    const asn_node* certificate_serial = fields.TakeAny();
    fields.TakeAny(); // the signature algorithm
    return issuer != nullptr && serial != nullptr && asn_node_compare(serial, certificate_serial) == 0 &&
           asn_node_compare(issuer, fields.TakeAny()) == 0;
}

} // namespace

int asn_msroots_attribute_store_init(const void* data, uint64_t length, asn_msroots_attribute_store** store)
{
    if (store == nullptr)
        return -1;
    *store = nullptr;
    if ((data == nullptr) != (length == 0) || length > kMaxStoreSize)
        return -1;
    *store = asn_make_record<asn_msroots_attribute_store>([&](asn_msroots_attribute_store& record) {
        return data == nullptr || Read(asn_parse_single(data, length, "31").get(), &record);
    });
    return *store != nullptr ? 0 : -1;
}

int asn_msroots_attribute_store_free(asn_msroots_attribute_store* store)
{
    if (!IsStore(store))
        return -1;
    store->magic = 0;
    delete store;
    return 0;
}

int asn_msroots_attribute_store_build(const asn_msroots_attribute_store* store, uint8_t* output, uint64_t* size)
{
    if (!IsStore(store) || size == nullptr)
        return -1;
    if (store->entries.empty()) {
        *size = 0;
        return 0;
    }
    const asn_node_ptr file(asn_node_new_hex("31"));
    for (const entry& e : store->entries) {
        asn_node* sequence = asn_add(file.get(), "30");
        if (asn_node_insert(sequence, e.key.get(), true, true) < 0 ||
            asn_node_insert(sequence, e.attributes.get(), true, true) < 0)
            return -1;
    }
    return asn_write_store(file.get(), output, size);
}

int asn_msroots_attribute_store_get(const asn_msroots_attribute_store* store, const void* certificate, uint64_t length,
                                    const asn_node** attributes)
{
    size_t index;
    const int found = Find(store, certificate, length, &index);
    if (found == 1 && attributes != nullptr)
        *attributes = store->entries[index].attributes.get();
    return found;
}

int asn_msroots_attribute_store_set(asn_msroots_attribute_store* store, const void* certificate, uint64_t length,
                                    const asn_node* attributes)
{
    size_t index;
    const int found = attributes != nullptr ? Find(store, certificate, length, &index) : -1;
    if (found < 0)
        return -1;
    if (found == 0)
        return Add(store, MakeKey(certificate, length).get(), attributes) ? 1 : -1;

    // The attributes may be those that the store holds now.
    asn_node_ptr copy(asn_node_clone(attributes));
    if (!copy)
        return -1;
    store->entries[index].attributes = std::move(copy);
    return 1;
}

int asn_msroots_attribute_store_remove(asn_msroots_attribute_store* store, const void* certificate, uint64_t length)
{
    size_t index;
    const int found = Find(store, certificate, length, &index);
    if (found == 1)
        store->entries.erase(store->entries.begin() + static_cast<std::ptrdiff_t>(index));
    return found;
}

int asn_msroots_attribute_store_synchronize(asn_msroots_attribute_store* store, const asn_msroots_store* certificates)
{
    if (!IsStore(store) || certificates == nullptr || certificates->magic != kAsnStoreMagic)
        return -1;
    const auto is_gone = [certificates](const entry& e) {
        for (const asn_node* chain : {certificates->certificates.get(), certificates->hidden.get()})
            for (const asn_node* node = chain; node != nullptr; node = node->next)
                if (IsKeyOf(e, node))
                    return false;
        return true;
    };
    auto& entries = store->entries;
    entries.erase(std::remove_if(entries.begin(), entries.end(), is_gone), entries.end());
    return 0;
}
