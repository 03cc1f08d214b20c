/// The certificate that some cards hold in their device object, and the protection of the container it belongs to.
#pragma once

#include "base/cardlib/files/file_names.h"
#include "base/cardlib/transport/card_buffer.h"
#include "common/card_records.h"

/// Asks the card each time; false too when that fails. The index, which may be null, is that of the certificate's
/// container, or BK_MD_INDEX_NONE when the card does not tell it. From then on the file operations show and protect
/// the certificate.
bool BKMD_HasDeviceCertificate(BKMD_CARD_DATA& card, uint8_t* index);

// These three go by what BKMD_HasDeviceCertificate has found, and never call it: it reads files itself.

/// SCARD_E_FILE_NOT_FOUND when there is none.
[[nodiscard]] BKMD_RESULT BKMD_ReadDeviceCertificate(BKMD_CARD_DATA& card, CCardBuffer& certificate);

bool BKMD_IsDeviceCertificateFile(const BKMD_CARD_DATA& card, const char* directory, const char* file);

/// SCARD_E_NO_ACCESS unless the device container's record in this map is valid, with its name and key sizes unchanged.
[[nodiscard]] BKMD_RESULT BKMD_CheckDeviceContainerRecord(const BKMD_CARD_DATA& card, const uint8_t* image,
                                                          size_t length);

namespace cardlib {

void FillDeviceCertificateName(const BKMD_CARD_DATA& card, BKMD_FILE_NAME& name);

/// BKMD_HasDeviceCertificate for those who would destroy something on a "no". When the card can't be asked, what it
/// said before holds; when it has never said anything, that is a failure.
[[nodiscard]] BKMD_RESULT AskForDeviceCertificate(BKMD_CARD_DATA& card, bool& present);

/// SCARD_E_NO_ACCESS for the certificate's file and the container map, on a card that has a device certificate.
[[nodiscard]] BKMD_RESULT CheckDeletion(BKMD_CARD_DATA& card, const char* directory, const char* file);

/// This is the record that every container map must have from now on.
void RememberDeviceContainer(BKMD_CARD_INFO& info, const container_map_record& record);

} // namespace cardlib
