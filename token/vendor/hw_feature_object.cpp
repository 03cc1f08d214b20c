/*
 * Defines the attributes of the hardware-feature object and lets the token put figures into them.
 * The rule table becomes a layer on top of CP11Object's, which the constructor adds before it sets
 * the class and takes away the kinds of keys beyond the first `keyKinds`. The setters then write
 * whole records as the internal source, the one writer that the rules of the figures name.
 */
#include "token/vendor/hw_feature_object.h"

namespace {

#define FIGURES(type, size)                                                                                            \
    {                                                                                                                  \
        type, P11_FORM_BYTES, size, WrittenBy(P11_SET_INTERNAL), P11_RULE_SIZE, #type                                  \
    }
constexpr CP11AttributeRule kRules[] = {
    {CKA_HW_FEATURE_TYPE, P11_FORM_ULONG, CKH_CP11_MEMORY_INFO, 0},
    FIGURES(CKA_CP11_KEYMEMINFO_RSA1024, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_RSA1536, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_RSA2048, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_RSA3072, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_RSA4096, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_ECC224, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_ECC256, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_ECC384, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_ECC512, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_KEYMEMINFO_ECC521, sizeof(key_memory_info)),
    FIGURES(CKA_CP11_MEMINFO_USERCERT, sizeof(file_memory_info)),
    {CKA_CP11_DEFRAG_USERCERT, P11_FORM_IGNORED, sizeof(CK_BBOOL), kWrittenByAll, 0, "CKA_CP11_DEFRAG_USERCERT"},
};
#undef FIGURES

} // namespace

const CP11Layer CHWFeatureObject::kLayer("CHWFeatureObject::CHWFeatureObject ", &CP11Object::kLayer, kRules);

CHWFeatureObject::CHWFeatureObject(size_t keyKinds)
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_CLASS, CKO_HW_FEATURE);
    // The attribute types of the kinds are consecutive, so an index is an offset from the RSA1024
    // type. With `keyKinds` 8 the loop takes away 0xCD2B7209 and 0xCD2B720A (ECC512 and ECC521);
    // with 10 or more it takes away nothing.
    for (size_t kind = keyKinds; kind < kAllKeyKinds; ++kind)
        (void)DetachAttribute(CKA_CP11_KEYMEMINFO_RSA1024 + kind);
}

void CHWFeatureObject::SetKeyMemoryInfo(CK_ATTRIBUTE_TYPE kind, key_memory_info info)
{
    const CK_ATTRIBUTE attribute = {kind, &info, sizeof info};
    SetAttribute(&attribute, P11_SET_INTERNAL);
}

void CHWFeatureObject::SetFileMemoryInfo(file_memory_info info)
{
    const CK_ATTRIBUTE attribute = {CKA_CP11_MEMINFO_USERCERT, &info, sizeof info};
    SetAttribute(&attribute, P11_SET_INTERNAL);
}
