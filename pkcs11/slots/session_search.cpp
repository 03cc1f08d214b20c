// C_FindObjects and its companions.

#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/slots/session.h"
#include "pkcs11/slots/token.h"

namespace {

void LogTemplate(const CP11Template& wanted)
{
    const uint64_t level = kLogStyle.searchTemplateLevel;
    if (!IsLogging(level))
        return;
    for (CAttribute* attribute : wanted.GetAttributes()) {
        LogPrint(level, "%s : [ 0x%.8lx ( %d ) ]\n", GetCkaName(attribute->GetId()), attribute->GetSize(),
                 static_cast<int>(attribute->GetSize()));
        const CLogIndent deeper;
        DumpAttributeValue(level, attribute->GetId(), wanted.GetULong(CKA_CLASS), attribute->GetValue(),
                           attribute->GetSize());
    }
}

} // namespace

void CP11Session::FindObjectsInit(const CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount)
{
    CLogFrame("CP11Session::FindObjectsInit", "%p,0x%.8lx", static_cast<const void*>(pTemplate), ulCount).Run([&] {
        if (pTemplate == nullptr && ulCount != 0)
            throw CP11Exception(CKR_ARGUMENTS_BAD);
        if (m_searching)
            throw CP11Exception(CKR_OPERATION_ACTIVE);

        CP11Template wanted;
        if (ulCount != 0)
            wanted.Copy(pTemplate, ulCount);
        LogTemplate(wanted);

        // Hardware features show only to those who ask for a class.
        wanted.GetULong(CKA_CLASS, &m_asksForClass);

        m_found.clear();
        m_nextFound = 0;
        for (CP11Object* object : m_token->GetObjects())
            if ((m_asksForClass || object->GetULong(CKA_CLASS) != CKO_HW_FEATURE) && object->MatchTemplate(&wanted))
                m_found.push_back(object->GetHandle());
        m_searching = true;
    });
}

void CP11Session::FindObjects(CK_OBJECT_HANDLE* phObject, CK_ULONG ulMaxObjectCount, CK_ULONG* pulObjectCount)
{
    CLogFrame("CP11Session::FindObjects", "%p,0x%.8lx,%p", static_cast<void*>(phObject), ulMaxObjectCount,
              static_cast<void*>(pulObjectCount))
        .Run([&] {
            if (phObject == nullptr || pulObjectCount == nullptr)
                throw CP11Exception(CKR_ARGUMENTS_BAD);
            CK_ULONG& count = *pulObjectCount;
            count = 0;
            if (!m_searching)
                throw CP11Exception(CKR_OPERATION_NOT_INITIALIZED);

            if (!m_asksForClass)
                LogPrint(LOG_WARNING, "Object class not specified !\n");
            LogPrint(LOG_INFO, "Total token objects : ( 0x%.8lx )\n",
                     static_cast<CK_ULONG>(m_token->GetObjects().GetCount()));
            while (count < ulMaxObjectCount && m_nextFound < m_found.size()) {
                CK_OBJECT_HANDLE handle = m_found[m_nextFound++];
                if (m_token->FindObject(handle) == nullptr)
                    continue; // destroyed since, or hidden by a logout
                phObject[count++] = handle;
                LogPrint(LOG_INFO, "Found token object : ( 0x%.8lx [ %d ] )\n", handle, static_cast<int>(handle));
            }
            LogPrint(LOG_INFO, "Found object count: ( 0x%.8lx )\n", count);
        });
}

void CP11Session::FindObjectsFinal()
{
    CLogFrame("CP11Session::FindObjectsFinal").Run([&] {
        if (!m_searching)
            throw CP11Exception(CKR_OPERATION_NOT_INITIALIZED);
        m_found.clear();
        m_searching = false;
    });
}
