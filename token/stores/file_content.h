/// What the files in "bk_p11" hold, on every card: data objects, and the attributes of a container's members. Failures
/// are thrown as CP11Exception.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"
#include "token/containers/key_container.h"

#include <functional>
#include <string>

/// The content of a file that holds this element.
[[nodiscard]] CSecureBytes EncodeFileContent(const asn_node* element);

// --- container files

[[nodiscard]] asn_node_ptr ParseContainerFile(CByteRun content);
/// What the file has for a container of this one's type, for CP11Container::Decode; null when it has nothing.
[[nodiscard]] const asn_node* FindPart(const asn_node_ptr& file, const CKeyContainer& container);
/// Gives the members the attributes that the file has for them, but keeps what a certificate tells itself when those
/// are of another certificate: an interruption in between has left the old one with the new one's, or the reverse.
void ApplyContainerFile(const asn_node_ptr& file, CKeyContainer& container);
/// The new content of the file. The part of the container with the other key, which may be null, stays as it is stored.
[[nodiscard]] CSecureBytes EncodeContainerFile(const CKeyContainer& container, const CKeyContainer* paired,
                                               CByteRun stored);

// --- data files

/// False until the object's file has been read or written.
[[nodiscard]] bool HasContent(const CP11Object& object);
/// Whoever logs in next may have given no PIN; the card decides whether the content is shown again.
void ForgetContent(CP11Object& object);

/// Never the name of another kind of file, whatever the object holds.
[[nodiscard]] std::string RequireDataFileName(const CP11Object& object);
/// The token's own copy of a new object, for the file of this name.
[[nodiscard]] std::unique_ptr<CP11Object> CopyForDataFile(const CP11Object& object, CByteRun name);

/// False, and the object as it was, when the file holds no data object. The object keeps its file's name. One that was
/// private is so still when the content says it, or when the card gives the file only after a login.
[[nodiscard]] bool DecodeDataFile(CByteRun content, CP11Object& object, const std::function<bool()>& needsLogin);
/// CKR_DEVICE_MEMORY when the content is larger than the card's free memory.
[[nodiscard]] CSecureBytes EncodeDataFile(const CP11Object& object, CK_ULONG freeMemory);
