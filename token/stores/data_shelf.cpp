#include "token/stores/data_shelf.h"

#include "pkcs11/objects/data_object.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/require.h"
#include "token/stores/file_content.h"

CDataShelf::CDataShelf(CP11CardToken& token, unsigned fileCount)
    : m_token(token), m_objects(token), m_numbers(fileCount)
{}

void CDataShelf::releaseDataObjects()
{
    CMethodFrame(m_token.GetDialect(), __func__).Run([&] { m_objects.Release(); });
    m_knownFiles.clear();
    m_formerFiles.clear();
    m_numbers.FreeAll(); // other programs may delete the files until they are read again
}

void CDataShelf::loadFile(const std::string& name)
{
    LogPrint(LOG_INFO, "Found file : %s\n", name.c_str());
    const auto number = ParseDataFileName(name);
    if (!number)
        return;
    m_numbers.MarkUsed(*number);

    auto object = std::make_unique<CP11DataObject>();
    object->SetBytes(CKA_USER_ID, name.c_str(), name.size() + 1);
    if (!loadDataObject(name, *object))
        return;
    object->SetHandle(m_token.nextObjectHandle());
    LogObjectEvent(object.get(), object->GetHandle(), "read");
    m_objects.Add(std::move(object));
}

void CDataShelf::forgetContent(CP11Object& object)
{
    const std::string name = GetDataFileName(object);
    if (HasContent(object))
        m_formerFiles[name] = m_knownFiles[name].MakeDigest();
    m_knownFiles.erase(name);
    ForgetContent(object);
}

void CDataShelf::showObject(CP11Object& object)
{
    const std::string name = GetDataFileName(object);
    const auto former = m_formerFiles.find(name);
    if (former != m_formerFiles.end() && HasContent(object)) {
        if (!former->second.HasCommon(m_knownFiles[name].MakeDigest()))
            object.SetHandle(m_token.nextObjectHandle());
        m_formerFiles.erase(former);
    }
    ShowObject(m_token, object);
}

void CDataShelf::changeFile(const CP11Object& object, CByteRun next, const std::function<void()>& write)
{
    const std::string name = RequireDataFileName(object);
    CKnownContent& known = m_knownFiles[name];
    CSecureBytes content;
    const CK_RV failure = GetFailureOf([&] { content = readFile(name); });
    // An object that still can't be read can only be destroyed. One that can is maybe another program's by now.
    Require(failure == CKR_OK || !HasContent(object), failure);
    Require(failure != CKR_OK || known.IsSame(content), CKR_OBJECT_HANDLE_INVALID,
            "File (%s) was changed by another application.\n", name.c_str());
    known.Replace(next, write);
}

CK_OBJECT_HANDLE CDataShelf::addNew(const std::function<std::unique_ptr<CP11Object>(unsigned number)>& create)
{
    unsigned number = m_numbers.FindFree();
    std::unique_ptr<CP11Object> object;
    while ((object = create(number)) == nullptr)
        number = m_numbers.FindFree(number + 1);
    m_numbers.MarkUsed(number);
    const std::string name = GetDataFileName(*object);
    for (CP11Object* former : m_objects.GetObjects())
        if (GetDataFileName(*former) == name) // another program has deleted its file
            removeDataObject(*former);
    const CSecureBytes content = EncodeFileContent(object->Encode().get());
    m_knownFiles[name].Learn({content.data(), content.size()});
    return GiveNextHandle(m_token, m_objects.Add(std::move(object))).GetHandle();
}

void CDataShelf::removeDataObject(CP11Object& object)
{
    m_knownFiles.erase(GetDataFileName(object));
    m_formerFiles.erase(GetDataFileName(object));
    m_token.RemoveObject(&object);
    CMethodFrame(m_token.GetDialect(), __func__, &object).Run([&] {
        if (m_objects.Take(object) != nullptr)
            LogPrint(LOG_INFO, "Data object found.\n");
    });
}

void MarkAsPrivateFile(CP11Object& object)
{
    object.SetBool(CKA_TOKEN, CK_TRUE);
    object.SetBool(CKA_PRIVATE, CK_TRUE);
}
