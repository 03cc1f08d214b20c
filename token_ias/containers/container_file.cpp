// A container's file in "bk_p11", which keeps the attributes that the card's own structures have no place for.

#include "token/method_frame.h"
#include "token/require.h"
#include "token/stores/file_content.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/card_files.h"
#include "token_ias/containers/containers.h"
#include "token_ias/ias_dialect.h"

namespace {

void NameFile(const CKeyContainer& container, card_file_name& name)
{
    LogPrint(LOG_INFO, "Container number : %d\n", container.GetIndex());
    CMDWrapper::ConstructContainerFileName(container.GetIndex(), name);
    LogPrint(LOG_DEBUG, "Container file name :\n");
    LogDump(LOG_DEBUG, name, sizeof name);
}

/// A slot that may decipher makes its key look like an exchange key. Only the file tells of a signature container
/// there.
void RestoreSignatureType(const asn_node_ptr& file, CKeyContainer& container)
{
    // When the file has a part for the exchange type itself, the type from the slot is right and
    // stays.
    if (!IsExchangeType(container.GetType()) || FindPart(file, container) != nullptr)
        return;
    const CK_ULONG signatureType = getPairedContainerType(container.GetType());
    // With a part under neither type the file proves nothing, so the exchange type stays then too.
    if (CP11Container::FindEncodedPart(file.get(), static_cast<uint32_t>(signatureType)) != nullptr)
        container.SetULong(CKA_CONTAINER_TYPE, signatureType);
}

// Each failed step gets its own log text, but all end in CKR_DEVICE_ERROR; only None passes all
// three checks.
void RequireWritten(const write_result& result, const char* name)
{
    Require(result.failed != write_result::MakeDirectory, CKR_DEVICE_ERROR, "Direcotry '%s' creation error (0x%.8lx)\n",
            kP11Directory, result.error);
    Require(result.failed != write_result::MakeFile, CKR_DEVICE_ERROR, "File '%s' creation error (0x%.8lx)\n", name,
            result.error);
    Require(result.failed == write_result::None, CKR_DEVICE_ERROR, "File '%s' writing error (0x%.8lx)\n", name,
            result.error);
}

} // namespace

void CContainers::readContainerExtData(CKeyContainer& container)
{
    CMethodFrame(kIasDialect, __func__, &container).Run([&] {
        card_file_name name;
        NameFile(container, name);
        CBuffer content;
        CMDWrapper wrapper = m_card.MakeWrapper();
        const EFileState state = ReadCardFile(wrapper, kP11Directory, name, content);
        if (state != EFileState::Read) {
            LogPrint(LOG_WARNING, "File '%s' not read successfully.\n", name);
            // Whatever an unsuccessful read left in the buffer must not be learnt or parsed below
            // as the file's content.
            content.Clear();
        }
        // After a card failure the content is unknown rather than empty, so it is forgotten and
        // readRemainingFiles can try again. A missing or damaged file is learnt as empty instead.
        if (state == EFileState::CardFailed)
            return m_knownFiles[container.GetIndex()].Forget();
        m_knownFiles[container.GetIndex()].Learn({content.GetData(), content.GetLength()});
        if (content.GetLength() == 0)
            return;
        const asn_node_ptr file = ParseContainerFile({content.GetData(), content.GetLength()});
        // The type is corrected first, so that ApplyContainerFile already gets the container with
        // its final type.
        RestoreSignatureType(file, container);
        ApplyContainerFile(file, container);
    });
}

void CContainers::writeContainerExtData(CKeyContainer& container)
{
    CMethodFrame(kIasDialect, __func__, &container).Run([&] {
        // A container that still waits in memory has no file yet, and this is no error.
        if (!container.IsOnCard())
            return;
        card_file_name name;
        NameFile(container, name);
        // One file serves both containers of a pair, so the partner takes part in the encoding as
        // well.
        CKeyContainer* paired = findPairedContainer(container);

        CMDWrapper wrapper = m_card.MakeWrapper();
        CBuffer stored;
        const EFileState state = ReadCardFile(wrapper, kP11Directory, name, stored);
        // Going on after a failed read would encode the new file without the stored content that
        // it should build on.
        Require(state != EFileState::CardFailed, CKR_DEVICE_ERROR, "File '%s' not read successfully.\n", name);
        // Damaged content is no base for the new one, so the encoding starts from an empty file.
        if (state == EFileState::Damaged)
            stored.Clear();
        const CSecureBytes content = EncodeContainerFile(container, paired, {stored.GetData(), stored.GetLength()});

        m_knownFiles[container.GetIndex()].Replace({content.data(), content.size()}, [&] {
            // The counter is raised before the write, so when that fails the file is still
            // untouched.
            raiseFilesCounter();
            // A damaged file still exists on the card and is therefore rewritten; only a missing
            // one is created.
            const auto write = state == EFileState::Missing ? CreateCardFile : RewriteCardFile;
            RequireWritten(
                write(wrapper, kP11Directory, name, {content.data(), content.size()}, MD_FILE_EVERYONE_READ_USER_WRITE),
                name);
        });
    });
}

// Asks the card itself and leaves what m_knownFiles remembers as it is.
CSecureBytes CContainers::readFile(const CKeyContainer& container) const
{
    card_file_name name;
    NameFile(container, name);
    CMDWrapper wrapper = m_card.MakeWrapper();
    return ReadFileContent(wrapper, kP11Directory, name);
}
