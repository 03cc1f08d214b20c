#include "tests/card/cv_certificate.h"

#include "tests/card/card_tlv.h"
#include "tests/card/test_keys.h"

namespace {

const Bytes kEcdsaSha256 = {0x04, 0x00, 0x7F, 0x00, 0x07, 0x02, 0x02, 0x02, 0x02, 0x03};

} // namespace

Bytes issueCertificate(const CvCertificate& certificate, const Bytes& rootKey)
{
    const CurveParameters curve = curveParameters(test_keys::kCurve);
    const Bytes key = element("06", kEcdsaSha256) + element("81", curve.p) + element("82", curve.a) +
                      element("83", curve.b) + element("84", curve.g) + element("85", curve.order) +
                      element("86", certificate.point) + element("87", curve.cofactor);
    const Bytes body = element("7F4E", element("5F29", {0x00}) + element("42", bytesOf("SIMROOT1")) +
                                           element("7F49", key) + element("5F20", certificate.holder));
    return element("7F21", body + element("5F37", ecdsaSign(test_keys::kCurve, rootKey, sha256(body))));
}

bool readCertificate(const Bytes& value, const Bytes& rootPoint, CvCertificate& certificate)
{
    certificate = {valueAt(value, "7F4E/5F20"), valueAt(value, "7F4E/7F49/86")};
    return !certificate.holder.empty() && isOnCurve(test_keys::kCurve, certificate.point) &&
           ecdsaVerify(test_keys::kCurve, rootPoint, sha256(elementAt(value, "7F4E")), valueAt(value, "5F37"));
}
