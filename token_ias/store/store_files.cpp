#include "token_ias/store/store_files.h"

#include "pkcs11/api/log_frame.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/card_files.h"

#include <algorithm>

namespace {

/// One of the two files: where it lies, and how its content is read and made.
template <typename Owner>
struct store_file
{
    using store = typename Owner::element_type;

    const char* directory;
    const char* functions; // how their names begin
    int (*init)(const void* data, uint64_t length, store** result);
    int (*build)(const store* source, uint8_t* output, uint64_t* size);
    /// A change can keep its size. It is then written in place, and an interruption leaves no zeros to tell it by.
    bool isChangedInPlace;
};

constexpr store_file<asn_msroots_store_ptr> kCertificateFile = {kMscpDirectory, "asn_msroots_store",
                                                                asn_msroots_store_init, asn_msroots_store_build, false};
constexpr store_file<asn_msroots_attribute_store_ptr> kAttributeFile = {kP11Directory, "asn_msroots_attribute_store",
                                                                        asn_msroots_attribute_store_init,
                                                                        asn_msroots_attribute_store_build, true};

bool IsListed(CMDWrapper& wrapper, const char* directory, const char* name)
{
    const auto names = ListCardFiles(wrapper, directory);
    Require(names.has_value(), CKR_DEVICE_ERROR, "EnumFiles (%s) function call failed.\n", directory);
    return std::find(names->begin(), names->end(), name) != names->end();
}

/// Null for content that is no such store; no content is an empty one.
template <typename Owner>
Owner Parse(const store_file<Owner>& file, const CBuffer& content)
{
    typename Owner::element_type* result = nullptr;
    const int status = file.init(content.GetLength() > 0 ? content.GetData() : nullptr, content.GetLength(), &result);
    Owner store(result);
    if (status == 0)
        return store;
    LogPrint(LOG_ERROR, "%s_init function call failed.\n", file.functions);
    return nullptr;
}

template <typename Owner>
Owner Read(CMDWrapper& wrapper, const store_file<Owner>& file, const char* name, EStoreUse use)
{
    CBuffer content;
    EFileState state = EFileState::Read;
    if (IsListed(wrapper, file.directory, name))
        state = ReadCardFile(wrapper, file.directory, name, content);
    if (state != EFileState::Read)
        LogPrint(LOG_ERROR, "ReadFile (%s/%s) function call failed.\n", file.directory, name);
    Require(state != EFileState::CardFailed, CKR_GENERAL_ERROR);
    if (state != EFileState::Damaged)
        if (Owner store = Parse(file, content))
            return store;

    const bool isUnfinished = IsLastPieceUnwritten(content) || (file.isChangedInPlace && state == EFileState::Damaged);
    Require(use == EStoreUse::Show || isUnfinished, CKR_GENERAL_ERROR);
    LogPrint(LOG_ERROR, "File (%s/%s) is damaged and counts as empty.\n", file.directory, name);
    Owner empty = Parse(file, CBuffer());
    Require(empty != nullptr, CKR_HOST_MEMORY);
    return empty;
}

template <typename Owner>
std::vector<uint8_t> Encode(const store_file<Owner>& file, const typename Owner::element_type& store)
{
    uint64_t size = 0;
    const bool isSized = file.build(&store, nullptr, &size) == 0;
    std::vector<uint8_t> content(size);
    Require(isSized && (size == 0 || file.build(&store, content.data(), &size) == 0), CKR_GENERAL_ERROR,
            "%s_build function call failed.\n", file.functions);
    return content;
}

template <typename Owner>
void Write(CMDWrapper& wrapper, const store_file<Owner>& file, const char* name,
           const typename Owner::element_type& store)
{
    const bool exists = IsListed(wrapper, file.directory, name);
    const std::vector<uint8_t> content = Encode(file, store);
    if (content.empty()) {
        Require(!exists || wrapper.DeleteFile(file.directory, name), CKR_GENERAL_ERROR,
                "DeleteFile (%s/%s) function call failed.\n", file.directory, name);
        return;
    }
    const auto write = exists ? RewriteCardFile : CreateCardFile;
    const write_result result =
        write(wrapper, file.directory, name, {content.data(), content.size()}, MD_FILE_EVERYONE_READ_USER_WRITE);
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
