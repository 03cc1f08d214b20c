#include "token/stores/data_shelf.h"

#include "pkcs11/objects/data_object.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"

CDataShelf::CDataShelf(CP11CardToken& token, unsigned fileCount)
    : m_token(token), m_objects(token), m_numbers(fileCount)
{}

void CDataShelf::releaseDataObjects()
{
    CMethodFrame(m_token.GetDialect(), __func__).Run([&] { m_objects.Release(); });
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

CK_OBJECT_HANDLE CDataShelf::addWritten(std::unique_ptr<CP11Object> object, unsigned number)
{
    m_numbers.MarkUsed(number);
    return GiveNextHandle(m_token, m_objects.Add(std::move(object))).GetHandle();
}

void CDataShelf::removeDataObject(CP11Object& object)
{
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
