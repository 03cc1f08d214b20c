/// The attributes that the members of a container get from the card and from each other.
#pragma once

#include "common/bytes/byte_block.h"
#include "crypto/certificates/x509.h"
#include "token/containers/key_container.h"
#include "token/dialect.h"

class CObjectFiller;
class CP11CardToken;

/// Gives the object the token's next handle, and logs that.
CP11Object& GiveNextHandle(CP11CardToken& token, CP11Object& object);

/// Whether sessions can see anything of a card's container. The entry for its other key may be null.
[[nodiscard]] bool HasVisibleMember(const CKeyContainer& container, const CKeyContainer* other);

// --- keys that are read from the card

/// What the two keys have when the container's file says nothing else.
void DescribeCardKeys(const CKeyContainer& container, bool maySign, bool mayDecipher);
/// A key on the card needs a login, whatever the container's file says.
void KeepPrivate(CP11Object& privateKey);

// --- certificates

/// A token object with nothing but this value.
[[nodiscard]] std::unique_ptr<CP11Certificate> MakeCardCertificate(CByteRun value);
/// A completed copy for the container. Without an identifier it gets its private key's, and without a label the one
/// that the two keys share, or else the container's name.
[[nodiscard]] std::unique_ptr<CP11Certificate>
MakeCertificateMember(const CP11Object& certificate, const CKeyContainer& container, const CObjectFiller& filler);

constexpr bool IsRootKind(asn_x509_kind kind) { return kind == X509_SELF_ISSUED_CA || kind == X509_SELF_ISSUED_V1; }

/// Whether its container becomes the default one, which is logged at this level: it is for smart-card logon or for an
/// enrolment agent. CKR_DATA_INVALID when the value is no certificate.
[[nodiscard]] bool checkCertIfSetDefaultContainer(const token_dialect& dialect, const CP11Object& certificate,
                                                  uint64_t logLevel);

/// Whether its CKA_ID may give way to its key's: it has none, or the one that follows from its public key.
[[nodiscard]] bool checkCertificateId(const CP11Object& certificate);
/// Gives the container's certificate the identifier of its private key, by which applications find the key.
void ShareKeyIdWithCertificate(const CKeyContainer& container);
