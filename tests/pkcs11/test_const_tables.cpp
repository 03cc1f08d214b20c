/*
 * Tests the tables of PKCS#11 constants in both directions, from value to name and from name to
 * value, along with the kind of value an attribute type holds. The list functions are checked for
 * the number of their rows and for their handling of a buffer that is too small.
 */
#include "pkcs11/api/const_tables.h"

#include <gtest/gtest.h>

// Some values have several names in the standard, such as 0x180, which is both CKA_EC_PARAMS and
// CKA_ECDSA_PARAMS. A value without a row gives null.
TEST(ConstTables, GiveTheFirstNameOfAValue)
{
    EXPECT_STREQ("CKR_FUNCTION_REJECTED", GetCkrName(0x200));
    EXPECT_STREQ("CKO_OTP_KEY", GetCkoName(8));
    EXPECT_STREQ("CKH_USER_INTERFACE", GetCkhName(3));
    EXPECT_STREQ("CKC_WTLS", GetCkcName(2));
    EXPECT_STREQ("CKK_CAST5", GetCkkName(0x18));
    EXPECT_STREQ("CKA_SUBPRIME_BITS", GetCkaName(0x134));
    EXPECT_STREQ("CKA_EC_PARAMS", GetCkaName(0x180));
    EXPECT_STREQ("CKM_ECDSA_KEY_PAIR_GEN", GetCkmName(0x1040));
    EXPECT_EQ(nullptr, GetCkmName(0x1044));
    EXPECT_EQ(nullptr, GetCkrName(4));
}

TEST(ConstTables, KnowWhatKindOfValueATypeHolds)
{
    EXPECT_EQ(P11_KIND_ULONG, GetCkaValueKind(CKA_OBJECT_ID)); // a card format depends on it
    EXPECT_EQ(P11_KIND_MECH_ARRAY, GetCkaValueKind(CKA_ALLOWED_MECHANISMS));
    EXPECT_EQ(P11_KIND_NONE, GetCkaValueKind(0x80000001));
}

TEST(ConstTables, FindValuesByTheExactName)
{
    EXPECT_EQ(CKA_EC_POINT, GetCkaType("CKA_EC_POINT"));
    EXPECT_EQ(CKO_SECRET_KEY, GetCkoValue("CKO_SECRET_KEY"));
    // Differs from the name above by one small letter.
    EXPECT_EQ(kNoConstant, GetCkaType("CKA_Ec_POINT"));
    EXPECT_EQ(kNoConstant, GetCkaType(nullptr));
}

TEST(ConstTables, ListTheirValues)
{
    const struct
    {
        void (*list)(CK_ULONG*, uint32_t*);
        uint32_t rows;
    } tables[] = {{GetCkoList, 10}, {GetCkhList, 4},   {GetCkcList, 4},
                  {GetCkkList, 31}, {GetCkaList, 100}, {GetCkmList, 257}};
    for (const auto& table : tables) {
        uint32_t size = 0;
        table.list(nullptr, &size);
        // Without a buffer the size needed is returned in bytes: 10 rows of 8 bytes make 80.
        EXPECT_EQ(8 * table.rows, size);
    }

    CK_ULONG values[2] = {77, 77};
    // Just whole values are written: 12 bytes have room for one of 8, the size comes back as 8,
    // and the second 77 stays untouched.
    uint32_t size = 12; // one and a half
    GetCkoList(values, &size);
    EXPECT_EQ(8U, size);
    EXPECT_EQ(CKO_DATA, values[0]);
    EXPECT_EQ(77U, values[1]);
}
