#include "base/token_eid/store/data_objects.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/eid_dialect.h"
#include "token/card_token.h"
#include "token/require.h"
#include "token/stores/file_content.h"

namespace eid {
namespace {

constexpr unsigned kMaxDataObjects = 64;

/// As an interrupted creation leaves it.
bool IsUnfinished(EFileState state, const CCardBuffer& content)
{
    return state == EFileState::Damaged || (state == EFileState::Read && content.IsEmpty());
}

/// An unfinished file of this name gives way.
BKMD_RESULT CreateDataFile(CCardAccess& card, const char* name, const CSecureBytes& content, uint8_t access)
{
    const auto create = [&] {
        return BKMD_CreateFile(card.GetContext(), BK_MD_DIR_VENDOR, name, content.data(), content.size(), access);
    };
    const BKMD_RESULT result = create();
    if (result != kErrorFileExists)
        return result;
    CCardBuffer left;
    if (!IsUnfinished(ReadCardFile(card, BK_MD_DIR_VENDOR, name, left), left))
        return result;
    if (BKMD_RESULT failure = BKMD_DeleteFile(card.GetContext(), BK_MD_DIR_VENDOR, name))
        return failure;
    return create();
}

} // namespace

CDataObjects::CDataObjects(CP11CardToken& token, CCardAccess& card) : CDataShelf(token, kMaxDataObjects), m_card(card)
{}

void CDataObjects::initDataObjects()
{
    CMethodFrame(kEidDialect, __func__).FailsWith(kEidDashFailure).Run([&] {
        CCardBuffer list;
        RequireSuccess(ListCardFiles(m_card, BK_MD_DIR_VENDOR, list), "BKMD_EnumFilesEx");
        for (const char* name : CFileNames(list))
            loadFile(name);
    });
}

bool CDataObjects::loadDataObject(const std::string& name, CP11Object& object)
{
    BKMD_FILE_INFO info;
    if (const BKMD_RESULT result = BKMD_ReadFileInfo(m_card.GetContext(), BK_MD_DIR_VENDOR, name.c_str(), info)) {
        LogPrint(LOG_WARNING, "BKMD_ReadFileInfo (%s) function call failed.\n", name.c_str());
        if (result == SCARD_W_SECURITY_VIOLATION)
            MarkAsPrivateFile(object);
        return true;
    }
    const EFileState state = readContent(object);
    Require(state != EFileState::CardFailed && state != EFileState::Missing, CKR_GENERAL_ERROR,
            "BKMD_ReadFile (%s) function call failed.\n", name.c_str());
    return state != EFileState::Damaged;
}

EFileState CDataObjects::readContent(CP11Object& object)
{
    const std::string name = GetDataFileName(object);
    CCardBuffer content;
    EFileState state = ReadCardFile(m_card, BK_MD_DIR_VENDOR, name.c_str(), content);
    m_knownFiles[name].Learn(ToRun(content));
    m_numbers.Mark(*ParseDataFileName(name), state != EFileState::Missing && !IsUnfinished(state, content));
    const auto needsLogin = [&] {
        BKMD_FILE_INFO info;
        return BKMD_ReadFileInfo(m_card.GetContext(), BK_MD_DIR_VENDOR, name.c_str(), info) != 0 ||
               info.access != BK_MD_ACCESS_PUBLIC;
    };
    if (state == EFileState::Read && !DecodeDataFile(ToRun(content), object, needsLogin))
        state = EFileState::Damaged;
    if (state == EFileState::Damaged) // without a dump: it may be private
        LogPrint(LOG_ERROR, "File (%s) invalid data (%p,0x%.8zx).\n", name.c_str(),
                 static_cast<void*>(content.GetData()), content.GetLength());
    if (state == EFileState::Forbidden)
        MarkAsPrivateFile(object);
    return state;
}

CSecureBytes CDataObjects::readFile(const std::string& name) const
{
    return ReadFileContent(m_card, BK_MD_DIR_VENDOR, name.c_str());
}

void CDataObjects::updateDataObjects(bool all)
{
    CLogFrame("CP11Token_eiD::updateDataObjects", "%s", NameRefresh(all)).FailsWith(kEidDashFailure).Run([&] {
        for (CP11Object* object : m_objects.GetObjects()) {
            if (!HasContent(*object) && IsVisible(*object, all)) {
                // A file that is damaged, gone or still forbidden costs only its own object.
                const CCardLock lock = m_card.Lock();
                const EFileState state = readContent(*object);
                Require(state != EFileState::CardFailed, CKR_GENERAL_ERROR, "BKMD_ReadFile function call failed.\n");
                if (state == EFileState::Damaged) {
                    m_objects.Take(*object).reset(); // its number may go to another
                    continue;
                }
            }
            if (!all && object->GetBool(CKA_PRIVATE))
                forgetContent(*object);
            if (HasContent(*object) && IsVisible(*object, all))
                showObject(*object);
        }
    });
}

void CDataObjects::pushDataObject(const CP11Object& object, CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kEidDialect, __func__, &object, handle).FailsWith(kEidDashFailure).Run([&] {
        *handle = addNew([&](unsigned number) {
            BKMD_FILE_NAME name = {};
            BKMD_FillDataFileName(m_card.GetContext(), name, static_cast<uint8_t>(number));
            LogFileName(LOG_DEBUG, "Data", name);

            std::unique_ptr<CP11Object> copy = CopyForDataFile(object, {name, kNameFieldLength});
            return writeDataObject(*copy, true) ? std::move(copy) : nullptr;
        });
    });
}

bool CDataObjects::writeDataObject(const CP11Object& object, bool create)
{
    bool isNameTaken = false;
    const auto work = [&] {
        const std::string name = RequireDataFileName(object);
        const CSecureBytes content = EncodeDataFile(object, m_token.GetULong(TOKEN_A_FREE_PUBLIC_MEM));
        if (create) {
            m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES);
            const BKMD_RESULT result =
                CreateDataFile(m_card, name.c_str(), content,
                               object.GetBool(CKA_PRIVATE) ? BK_MD_ACCESS_PRIVATE : BK_MD_ACCESS_PUBLIC);
            isNameTaken = result == kErrorFileExists;
            return RequireSuccess(isNameTaken ? 0 : result, "BKMD_CreateFile");
        }
        changeFile(object, {content.data(), content.size()}, [&] {
            m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES);
            CCardBuffer previous;
            Require(ReadCardFile(m_card, BK_MD_DIR_VENDOR, name.c_str(), previous) != EFileState::CardFailed,
                    CKR_DEVICE_ERROR, "BKMD_ReadFile function call failed.\n");
            RequireSuccess(
                RewriteCardFile(m_card, BK_MD_DIR_VENDOR, name.c_str(), {content.data(), content.size()}, previous),
                "BKMD_WriteFile");
        });
    };
    CLogFrame("CP11Token_eiD::writeDataObject", "%p,%s", static_cast<const void*>(&object),
              create ? "CREATE" : "UPDATE")
        .FailsWith(kEidDashFailure)
        .Run(work);
    return !isNameTaken;
}

void CDataObjects::destroyDataObject(CP11Object& object)
{
    changeFile(object, {nullptr, 0}, [&] {
        m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES);
        const std::string name = RequireDataFileName(object);
        const unsigned number = *ParseDataFileName(name);
        LogPrint(LOG_INFO, "Data file name : %s\n", name.c_str());
        LogPrint(LOG_INFO, "Data file index : %u\n", number);
        // A deletion can fail when the file is gone already; the next attempt must not fail for that.
        RequireSuccess(cardlib::IgnoreAbsence(BKMD_DeleteFile(m_card.GetContext(), BK_MD_DIR_VENDOR, name.c_str())),
                       "BKMD_DeleteFile");
        m_numbers.MarkFree(number);
    });
    removeDataObject(object);
}

} // namespace eid
