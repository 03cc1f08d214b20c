/// The error lines that several of a token's functions write about an attribute.
#pragma once

inline constexpr char kWrongClassLine[] = "Unexpected 'CKA_CLASS' attribute value.\n";
inline constexpr char kWrongKeyTypeLine[] = "Unexpected 'CKA_KEY_TYPE' attribute value.\n";
inline constexpr char kWrongValueLine[] = "Unexpected 'CKA_VALUE' attribute value.\n";
/// Takes the name of the attribute.
inline constexpr char kNotPermittedLine[] = "Object function not permited ( '%s' not set to TRUE ).\n";
