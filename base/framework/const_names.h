/// The lookups of PKCS#11 constants as the older generation spells them. Each gives null for a value without a name.
#pragma once

#include "pkcs11/api/const_tables.h"

inline const char* GetCKRName(CK_RV code) { return GetCkrName(code); }
inline const char* GetCKAName(CK_ATTRIBUTE_TYPE type) { return GetCkaName(type); }
inline const char* GetCKOName(CK_OBJECT_CLASS objectClass) { return GetCkoName(objectClass); }
inline const char* GetCKKName(CK_KEY_TYPE type) { return GetCkkName(type); }
inline const char* GetCKMName(CK_MECHANISM_TYPE mechanism) { return GetCkmName(mechanism); }
inline const char* GetCKCName(CK_CERTIFICATE_TYPE type) { return GetCkcName(type); }

/// Several kinds are numbers: ask `IsNumberKind`.
inline EP11Kind GetCKAValueKind(CK_ATTRIBUTE_TYPE type) { return GetCkaValueKind(type); }
