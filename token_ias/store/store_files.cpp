/*
 * Reads, writes and deletes the pair of card files behind one certificate store. A store_file
 * value ties a directory to its codec, so that the templates Read and Write serve both files.
 * Reading decides whether damaged content may be replaced or has to stop the caller; writing
 * chooses between creating, rewriting and deleting by the encoded content and the directory's
 * listing. Each operation takes the certificates first and the attributes second.
 */
#include "token_ias/store/store_files.h"

#include "pkcs11/api/log_frame.h"
#include "token/require.h"
#include "token/stores/store_codec.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/card_files.h"

#include <algorithm>

namespace {

/// One of the two files.
template <typename Owner>
struct store_file
{
    const char* directory;
    const store_codec<Owner>& codec;
    /// A change can keep its size. It is then written in place, and an interruption leaves no zeros to tell it by.
    bool isChangedInPlace;
};

constexpr store_file<asn_msroots_store_ptr> kCertificateFile = {kMscpDirectory, kCertificatesCodec, false};
constexpr store_file<asn_msroots_attribute_store_ptr> kAttributeFile = {kP11Directory, kAttributesCodec, true};

bool IsListed(CMDWrapper& wrapper, const char* directory, const char* name)
{
    // A listing that failed is kept apart from one without the name. Otherwise Read would take a
    // card error for a missing file, and Write would try to create a file that exists.
    const auto names = ListCardFiles(wrapper, directory);
    Require(names.has_value(), CKR_DEVICE_ERROR, "EnumFiles (%s) function call failed.\n", directory);
    return std::find(names->begin(), names->end(), name) != names->end();
}

template <typename Owner>
Owner Read(CMDWrapper& wrapper, const store_file<Owner>& file, const char* name, EStoreUse use)
{
    CBuffer content;
    // A missing file keeps this state and goes to the codec as empty content, without an error in
    // the log.
    EFileState state = EFileState::Read;
    if (IsListed(wrapper, file.directory, name))
        state = ReadCardFile(wrapper, file.directory, name, content);
    if (state != EFileState::Read)
        LogPrint(LOG_ERROR, "ReadFile (%s/%s) function call failed.\n", file.directory, name);
    // A card failure says nothing about the content, so it is thrown for every use and never
    // treated as damage.
    Require(state != EFileState::CardFailed, CKR_GENERAL_ERROR);
    if (state != EFileState::Damaged)
        if (Owner store = file.codec.Parse({content.GetData(), content.GetLength()}))
            return store;

    // Signs of an interrupted write. Suppose a file is reported as Damaged though its last piece
    // was written: the attributes, changed in place, still count as unfinished, the certificates
    // do not. For a use other than Show, the first are replaced and the second end in
    // CKR_GENERAL_ERROR.
    const bool isUnfinished = IsLastPieceUnwritten(content) || (file.isChangedInPlace && state == EFileState::Damaged);
    Require(use == EStoreUse::Show || isUnfinished, CKR_GENERAL_ERROR);
    return file.codec.ReplaceDamaged(file.directory, name);
}

template <typename Owner>
void Write(CMDWrapper& wrapper, const store_file<Owner>& file, const char* name,
           const typename Owner::element_type& store)
{
    const bool exists = IsListed(wrapper, file.directory, name);
    const std::vector<uint8_t> content = file.codec.Encode(store);
    // Nothing to store means no file. If there was none before, no command is sent and the call
    // succeeds.
    if (content.empty()) {
        Require(!exists || wrapper.DeleteFile(file.directory, name), CKR_GENERAL_ERROR,
                "DeleteFile (%s/%s) function call failed.\n", file.directory, name);
        return;
    }
    const auto write = exists ? RewriteCardFile : CreateCardFile;
    const write_result result =
        write(wrapper, file.directory, name, {content.data(), content.size()}, MD_FILE_EVERYONE_READ_USER_WRITE);
    // A failed write of the content is tested first, as its code depends on whether the file was
    // there before. The next test takes the remaining failures.
    Require(result.failed != write_result::WriteContent, exists ? CKR_GENERAL_ERROR : CKR_DEVICE_ERROR,
            "WriteFile (%s/%s) function call failed.\n", file.directory, name);
    Require(result.failed == write_result::None, CKR_DEVICE_ERROR, "CreateFile (%s/%s) function call failed.\n",
            file.directory, name);
}

template <typename Work>
void RunFramed(const char* method, const char* name, const void* certificates, const void* attributes, const Work& work)
{
    CLogFrame(method, "%s,%p,%p", name, certificates, attributes).FailsWith(kDashFailure).Run(work);
}

} // namespace

store_files acquireMsCertStoreCtx(const CCardAccess& card, const char* name, EStoreUse use)
{
    store_files files;
    RunFramed("CP11TokenIAS::acquireMsCertStoreCtx", name, &files.certificates, &files.attributes, [&] {
        CMDWrapper wrapper = card.MakeWrapper();
        files.certificates = Read(wrapper, kCertificateFile, name, use);
        files.attributes = Read(wrapper, kAttributeFile, name, use);
    });
    return files;
}

void updateMsCertStoreCtx(const CCardAccess& card, const char* name, const asn_msroots_store* certificates,
                          const asn_msroots_attribute_store* attributes)
{
    RunFramed("CP11TokenIAS::updateMsCertStoreCtx", name, certificates, attributes, [&] {
        CMDWrapper wrapper = card.MakeWrapper();
        if (certificates != nullptr)
            Write(wrapper, kCertificateFile, name, *certificates);
        if (attributes != nullptr)
            Write(wrapper, kAttributeFile, name, *attributes);
    });
}

void deleteMsCertStoreFiles(CCardAccess& card, const char* name)
{
    CMDWrapper wrapper = card.MakeWrapper();
    // The counter is raised before each deletion, and && keeps the file if that fails. With both
    // files present it is raised twice, with neither not at all.
    for (const char* directory : {kCertificateFile.directory, kAttributeFile.directory})
        if (IsListed(wrapper, directory, name))
            Require(card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES) && wrapper.DeleteFile(directory, name),
                    CKR_DEVICE_ERROR);
}
