/// The six numbers of an elliptic curve, and what each layer calls them.
#pragma once

#include "crypto/keys/ecc_key.h"
#include "ias/records/applet_object.h"
#include "md/key_records.h"

struct md_curve_value
{
    MD_BUFFER MD_ECC_PARAMS::*member;
    e_ias_applet_value onCard;
    ecc_id inSoftware;
};

inline constexpr md_curve_value kCurveValues[] = {
    {&MD_ECC_PARAMS::p, kEccP, ECC_A_PRIME},         {&MD_ECC_PARAMS::a, kEccA, ECC_A_COEFFICIENT_A},
    {&MD_ECC_PARAMS::b, kEccB, ECC_A_COEFFICIENT_B}, {&MD_ECC_PARAMS::g, kEccG, ECC_A_GENERATOR},
    {&MD_ECC_PARAMS::n, kEccOrder, ECC_A_ORDER},     {&MD_ECC_PARAMS::h, kEccCofactor, ECC_A_COFACTOR},
};
