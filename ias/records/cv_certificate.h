/// Card-verifiable certificates: what the root key says of a card's key or a terminal's. The root key itself is one of
/// this deployment.
#pragma once

#include "common/tlv/tlv.h"
#include "crypto/keys/ecc_key.h"

constexpr uint64_t kRootSignatureLength = 64; // r and s

/// ECDSA with SHA-256 by the root key.
bool is_signed_by_root(CByteRun data, CByteRun signature);

/// Operations throw c_ias_exception.
class c_ias_cv_certificate
{
public:
    /// From the element; the signature is not looked at.
    c_ias_cv_certificate(const void* data, uint64_t length);

    // The runs below lie in the object.
    c_ias_cv_certificate(const c_ias_cv_certificate&) = delete;
    c_ias_cv_certificate& operator=(const c_ias_cv_certificate&) = delete;

    /// What the card takes: the element's value.
    CByteRun get_value() const { return m_value; }
    /// Of a card its serial number.
    CByteRun get_holder() const { return m_holder; }
    CByteRun get_public_point() const { return m_public_point; }
    uint32_t get_curve() const { return m_curve; }

    void check_signature() const;

private:
    c_tlv m_element;
    CByteRun m_value;
    CByteRun m_body; // what is signed
    CByteRun m_signature;
    CByteRun m_holder;
    CByteRun m_public_point;
    uint32_t m_curve;
};

// EC keys for the software; the curve is one of the table. They throw c_ias_exception.
void set_curve(CECC& key, uint32_t curve);
/// ECPrivateKey in DER (SEC 1) with its domain parameters.
void load_private_key(CECC& key, CByteRun der);
