#include "token_ias/store/data_objects.h"

#include "token/card_token.h"
#include "token/require.h"
#include "token/stores/file_content.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/card_files.h"
#include "token_ias/ias_dialect.h"

namespace {

constexpr unsigned kMaxDataObjects = 16;

constexpr const char* kReadFailed = "ReadFile (%s) function call failed.\n";
constexpr const char* kInvalidData = "File (%s) invalid data.\n";

/// False, and the object as it was, when the file holds no data object.
bool Decode(CMDWrapper& wrapper, const CBuffer& content, const std::string& name, CP11Object& object,
            CKnownContent& known)
{
    known.Learn({content.GetData(), content.GetLength()});
    const bool isDecoded = DecodeDataFile({content.GetData(), content.GetLength()}, object,
                                          [&] { return !wrapper.IsPublicFile(kP11Directory, name.c_str()); });
    if (!isDecoded)
        LogPrint(LOG_ERROR, kInvalidData, name.c_str());
    return isDecoded;
}

/// An interruption can leave an entry without its file, and a file that was never filled.
bool IsAbandoned(CMDWrapper& wrapper, const std::string& name)
{
    CBuffer content;
    const EFileState state = ReadCardFile(wrapper, kP11Directory, name.c_str(), content);
    return state == EFileState::Missing || (state == EFileState::Damaged && IsLastPieceUnwritten(content));
}

} // namespace

CDataObjects::CDataObjects(CP11CardToken& token, CCardAccess& card) : CDataShelf(token, kMaxDataObjects), m_card(card)
{}

void CDataObjects::initDataObjects()
{
    CMethodFrame(kIasDialect, __func__).Run([&] {
        CMDWrapper wrapper = m_card.MakeWrapper();
        const auto names = ListCardFiles(wrapper, kP11Directory);
        Require(names.has_value(), CKR_DEVICE_ERROR);
        for (const std::string& name : *names)
            loadFile(name);
    });
}

bool CDataObjects::loadDataObject(const std::string& name, CP11Object& object)
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    CBuffer content;
    if (wrapper.ReadFile(kP11Directory, name.c_str(), &content))
        return Decode(wrapper, content, name, object, m_knownFiles[name]);
    if (wrapper.GetLastError() != kScardSecurityViolation) {
        LogPrint(LOG_ERROR, kReadFailed, name.c_str());
        if (IsAbandoned(wrapper, name))
            m_numbers.MarkFree(*ParseDataFileName(name));
        return false;
    }
    MarkAsPrivateFile(object);
    return true;
}

bool CDataObjects::readContent(CP11Object& object)
{
    const std::string name = GetDataFileName(object);
    CMDWrapper wrapper = m_card.MakeWrapper();
    CBuffer content;
    const bool isRead = wrapper.ReadFile(kP11Directory, name.c_str(), &content);
    const bool isThere = isRead || wrapper.GetLastError() != kScardFileNotFound;
    m_numbers.Mark(*ParseDataFileName(name), isThere);
    if (isRead)
        Decode(wrapper, content, name, object, m_knownFiles[name]);
    else
        LogPrint(LOG_ERROR, kReadFailed, name.c_str());
    return isThere;
}

CSecureBytes CDataObjects::readFile(const std::string& name) const
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    return ReadFileContent(wrapper, kP11Directory, name.c_str());
}

void CDataObjects::updateDataObjects(bool all)
{
    CLogFrame("CP11TokenIAS::updateDataObjects", "%s", NameObjectFilter(all)).Run([&] {
        for (CP11Object* object : m_objects.GetObjects()) {
            if (!all && object->GetBool(CKA_PRIVATE))
                forgetContent(*object);
            else if (IsVisible(*object, all) && (HasContent(*object) || readContent(*object)))
                showObject(*object);
        }
    });
}

void CDataObjects::pushTokenDataObject(const CP11Object& object, CK_OBJECT_HANDLE* handle, const char* containerName)
{
    CMethodFrame(kIasDialect, __func__, &object, handle, containerName).FailsWith(kDashFailure).Run([&] {
        *handle = addNew([&](unsigned number) {
            card_file_name name;
            CMDWrapper::ConstructDataFileName(static_cast<uint8_t>(number), name);
            LogPrint(LOG_DEBUG, "Data file name :\n");
            LogDump(LOG_DEBUG, name, sizeof name);

            std::unique_ptr<CP11Object> copy = CopyForDataFile(object, {name, sizeof name});
            return writeTokenDataObject(*copy, true) ? std::move(copy) : nullptr;
        });
    });
}

bool CDataObjects::writeTokenDataObject(const CP11Object& object, bool create)
{
    bool isNameTaken = false;
    const auto work = [&] {
        const std::string name = RequireDataFileName(object);
        const CSecureBytes content = EncodeDataFile(object, m_token.GetULong(TOKEN_A_FREE_PUBLIC_MEM));
        const auto write = [&] {
            Require(m_card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
            CMDWrapper wrapper = m_card.MakeWrapper();
            if (create && wrapper.ExistFile(kP11Directory, name.c_str())) {
                isNameTaken = !IsAbandoned(wrapper, name);
                if (isNameTaken)
                    return;
                (void)wrapper.DeleteFile(kP11Directory, name.c_str());
            }
            const auto writeFile = create ? CreateCardFile : RewriteCardFile;
            const write_result result =
                writeFile(wrapper, kP11Directory, name.c_str(), {content.data(), content.size()},
                          object.GetBool(CKA_PRIVATE) ? MD_FILE_USER_READ_WRITE : MD_FILE_EVERYONE_READ_USER_WRITE);
            Require(result.failed == write_result::None, CKR_DEVICE_ERROR);
        };
        if (create)
            write();
        else
            changeFile(object, {content.data(), content.size()}, write);
    };
    CLogFrame("CP11TokenIAS::writeTokenDataObject", "%p,%s", static_cast<const void*>(&object),
              create ? "CREATE" : "UPDATE")
        .FailsWith(kDashFailure)
        .Run(work);
    return !isNameTaken;
}

void CDataObjects::destroyDataObject(CP11Object& object)
{
    changeFile(object, {nullptr, 0}, [&] { deleteDataFile(RequireDataFileName(object)); });
    removeDataObject(object);
}

void CDataObjects::destroyRemainingFiles()
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    const auto names = ListCardFiles(wrapper, kP11Directory);
    Require(names.has_value(), CKR_DEVICE_ERROR);
    for (const std::string& name : *names)
        if (ParseDataFileName(name))
            deleteDataFile(name);
}

void CDataObjects::deleteDataFile(const std::string& name)
{
    const unsigned number = *ParseDataFileName(name);
    Require(m_card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
    LogPrint(LOG_INFO, "Data file name : %s\n", name.c_str());
    LogPrint(LOG_INFO, "Data file index : %d\n", static_cast<int>(number));
    CMDWrapper wrapper = m_card.MakeWrapper();
    // A deletion can fail when the file is gone already; the next attempt must not fail for that.
    Require(wrapper.DeleteFile(kP11Directory, name.c_str()) || wrapper.GetLastError() == kScardFileNotFound,
            CKR_DEVICE_ERROR);
    m_numbers.MarkFree(number);
}
