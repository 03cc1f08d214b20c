/// The names of key containers, as the token makes them and as the container map holds them.
#pragma once

#include "common/card_records.h"

#include <ctime>
#include <string>

namespace eid {

/// 39 characters: the product, the card's serial number and a digest of the time. The same second, the same name.
[[nodiscard]] std::string generateContainerName(const char* serialNumber, time_t now = time(nullptr));

/// In UTF-8.
[[nodiscard]] std::string GetRecordName(const container_map_record& record);
/// False, and the record as it was, for a name that is no UTF-8 or longer than the record's field.
[[nodiscard]] bool SetRecordName(container_map_record& record, const std::string& name);

} // namespace eid
