/*
 * Draws random bytes into a buffer on the stack and copies them to the caller in pieces.
 */
#include "token/operations/random_bytes.h"

#include "common/bytes/secure_bytes.h"
#include "crypto/random.h"
#include "pkcs11/api/p11_exception.h"

#include <algorithm>
#include <cstring>

// Piece by piece, so that no length needs memory.
void FillWithRandom(CK_BYTE* buffer, CK_ULONG length)
{
    CK_BYTE piece[4096];
    const CScopedWipe wipe(piece, std::min<CK_ULONG>(length, sizeof piece));
    // A length of 10000 is drawn as 4096, 4096 and 1808 bytes; a length of 0 draws nothing.
    for (CK_ULONG filled = 0; filled < length; filled += sizeof piece) {
        const CK_ULONG size = std::min<CK_ULONG>(length - filled, sizeof piece);
        if (!CRandom::GenerateRandom(piece, size)) {
            // The failed piece was never copied, so only the bytes before it need wiping.
            SecureWipe(buffer, filled);
            throw CP11Exception(CKR_FUNCTION_FAILED);
        }
        memcpy(buffer + filled, piece, size);
    }
}
