/// The object filler of the IAS token, which knows EC keys too.
#pragma once

#include "token/objects/object_filler.h"
#include "token_ias/ias_dialect.h"

class CIasObjectFiller final : public CObjectFiller
{
public:
    CIasObjectFiller() : CObjectFiller(kIasDialect) {}

private:
    /// Of an EC key, the point inside its OCTET STRING.
    std::vector<uint8_t> getKeyIdSource(const CP11Object& publicKey) const override;
};
