// A new certificate gets its place in the container of its key, also where there is one already.

#include "token/card_token.h"
#include "token/containers/container_list.h"
#include "token/containers/member_rules.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"

void CContainerList::requireRoomForCertificate(const CP11Object& certificate, const char* name) const
{
    const token_dialect& dialect = m_token.GetDialect();
    // Tools look for this name in the log.
    CMethodFrame(dialect, "ensureCertificateIsNull", &certificate, name).FailsWith(dialect.dashFailure).Run([&] {
        const CKeyContainer* container = findContainerForCertificate(certificate, name, nullptr);
        const CP11Object* old = container != nullptr ? container->GetCertificate() : nullptr;
        // When no container has this key, or the one found has no certificate, there is nothing to
        // give way: the method returns quietly and requireReplaceable is not asked.
        if (old == nullptr)
            return;
        LogPrint(LOG_INFO, "Certificate(%p) handle[ 0x%.8lx ( %d ) ] released\n", static_cast<const void*>(old),
                 old->GetHandle(), static_cast<int>(old->GetHandle()));
        requireReplaceable(*container, certificate);
    });
}

CP11Object& CContainerList::storeCertificate(CKeyContainer& container, const CP11Object& certificate, uint64_t logLevel)
{
    // The copy is made and checked before the container is touched, so a certificate that fails
    // here has replaced nothing.
    std::unique_ptr<CP11Certificate> member = MakeCertificateMember(certificate, container, m_filler);
    const bool makeDefault = checkCertIfSetDefaultContainer(m_token.GetDialect(), *member, logLevel);
    requireUnchanged(container);
    // The returned pointer is a temporary that owns the old certificate until this statement ends,
    // so the object is destroyed only after RemoveObject has had it.
    m_token.RemoveObject(replaceCertificate(container, std::move(member), makeDefault).get());
    return GiveNextHandle(m_token, *container.GetCertificate());
}

std::unique_ptr<CP11Certificate> CContainerList::replaceCertificate(CKeyContainer& container,
                                                                    std::unique_ptr<CP11Certificate> certificate,
                                                                    bool makeDefault)
{
    raiseFilesCounter();
    std::unique_ptr<CP11Certificate> old = container.ReplaceCertificate(std::move(certificate));
    std::function<void()> restoreDefault;
    bool mayHaveLostOld = false;
    const auto write = [&] {
        // The old certificate's file is changed last: the issuer may keep the others for the PUK.
        writeMembers(container);
        if (makeDefault)
            restoreDefault = markAsDefault(container);
        // Set just before the only write that can damage the old value. If writeMembers fails,
        // this is still false and restoreDefault is still empty, so the undo only puts the old
        // member back and writes the members again.
        mayHaveLostOld = old != nullptr;
        writeCertificateFile(container);
    };
    RunReported(write, [&](CK_RV) {
        // The old certificate must be back in the container first, because the writes below take
        // their contents from there.
        container.ReplaceCertificate(std::move(old));
        if (mayHaveLostOld)
            GetFailureOf([&] { writeCertificateFile(container); });
        if (restoreDefault)
            restoreDefault();
        GetFailureOf([&] { writeMembers(container); });
    });
    return old;
}
