/// Card-verifiable certificates: what the root key says of the card's key and of the terminal's.
#pragma once

#include "tests/card/card_crypto.h"

struct CvCertificate
{
    Bytes holder;
    Bytes point; // the public key
};

/// The whole element, always the same for the same keys.
Bytes issueCertificate(const CvCertificate& certificate, const Bytes& rootKey);

/// From the value of a certificate element; false when the root key hasn't signed it.
bool readCertificate(const Bytes& value, const Bytes& rootPoint, CvCertificate& certificate);
