/*
 * Keeps the list of files in two places on the card and writes to them by turns. read_files()
 * looks at both and picks the complete list with the later sequence number. write() creates the
 * new file first and deletes the old one last, so a complete list that was there before stays
 * until the new one is whole. m_sequence links the two operations: write() refuses when the card's
 * number is no longer the one seen last, so read() comes first.
 */
#include "ias/card/file_list_store.h"

#include "common/log/log.h"
#include "ias/card/root_files.h"

#include <algorithm>

namespace {

constexpr uint32_t kTurns[] = {kLayoutFileInfo, kLayoutFileInfoM};

/// Sequence numbers begin anew after 255.
bool is_later(int sequence, int other) { return other < 0 || static_cast<int8_t>(sequence - other) > 0; }

} // namespace

bool c_ias_file_list_store::read(c_ias_file_info_list& list)
{
    s_files files;
    const int current = read_files(files, UINT16_MAX);
    m_sequence = current >= 0 ? files[current].sequence : -1;
    return current >= 0 && list.decode(files[current].content);
}

int c_ias_file_list_store::read_files(s_files& files, uint64_t length)
{
    int latest = -1;
    for (int i = 0; i < 2; ++i) {
        s_file& file = files[i];
        file.id = get_expected_file_id(kTurns[i]);
        c_ias_fcp fcp;
        uint16_t size = 0;
        file.exists = m_applet.select_file_in(get_expected_file_id(kLayoutMasterFile), file.id, &fcp);
        if (!file.exists) {
            // Only a missing file may be passed over. After another error the card's state is
            // unknown, and write() could pick the wrong turn.
            require_ias(m_applet.get_last_error() == kScardFileNotFound, m_applet);
            continue;
        }
        require_ias(fcp.get_u16(kFcpSize, &size), kErrorNotFound);
        // write() needs just the header, but get_sequence() still gets the full size and can tell
        // whether the list is complete.
        require_ias(m_applet.read_binary(0, std::min<uint64_t>(size, length), file.content), m_applet);
        file.sequence = c_ias_file_info_list::get_sequence(file.content, size);
        // After 255 comes 0: 0 - 255 is -255, which as int8_t is 1 and so counts as later.
        if (file.sequence >= 0 && is_later(file.sequence, latest >= 0 ? files[latest].sequence : -1))
            latest = i;
    }
    return latest;
}

void c_ias_file_list_store::write(const c_ias_file_info_list& list, uint8_t condition)
{
    s_files files;
    const int current = read_files(files, c_ias_file_info_list::kHeaderSize);
    // Another program's entries would be lost.
    require_ias((current >= 0 ? files[current].sequence : -1) == m_sequence, kUnexpected);

    // The first list gets 0, since m_sequence is then -1. After 255 the cast leads back to 0.
    const uint8_t sequence = static_cast<uint8_t>(m_sequence + 1);
    CBuffer content;
    // Encoding comes before any change to the card, so a list that is too long costs nothing.
    require_ias(list.encode(sequence, content), kErrorInvalidData);

    select_master_file(m_applet);
    // The place without the current list is used. When neither list is complete, it is the first
    // place, unless that one is taken and the second is free.
    const int turn = current >= 0 ? 1 - current : files[0].exists && !files[1].exists;
    if (files[turn].exists) // left from a write that was interrupted
        require_ias(m_applet.delete_file(files[turn].id), m_applet);
    create_file(files[turn].id, content, condition);
    m_sequence = sequence;

    const s_file& old = files[1 - turn];
    // A failure here does no harm to the result: both lists are complete, and the later number
    // wins at the next read.
    if (old.exists && !m_applet.delete_file(old.id))
        LogPrint(LOG_WARNING, "File[0x%.4x] is out of date and can't be deleted (0x%.8lx).\n", old.id,
                 m_applet.get_last_error());
}

void c_ias_file_list_store::create_file(uint16_t id, const CBuffer& content, uint8_t condition)
{
    c_ias_amb_ef rules;
    CBuffer encoded_rules;
    // Anyone may read the list, while updating and deleting depend on the caller's condition.
    require_ias(rules.set_rule(kRuleRead, c_ias_scb::encode_fixed(kScbAlways)) &&
                    rules.set_rule(kRuleUpdate, condition) && rules.set_rule(kRuleDelete, condition) &&
                    rules.encode(encoded_rules),
                kErrorNotEnoughMemory);
    c_ias_fcp_ef fcp;
    require_ias(fcp.set_byte(kFcpDescriptor, kDescriptorFile) && fcp.set_u16(kFcpIdentifier, id) &&
                    fcp.set_bytes(kFcpAccessRules, encoded_rules.GetData(), encoded_rules.GetLength()) &&
                    fcp.set_u16(kFcpSize, static_cast<uint16_t>(content.GetLength())) &&
                    fcp.set_byte(kFcpLifeCycle, kLifeCycleActive),
                kErrorNotEnoughMemory);
    require_ias(m_applet.create_file(fcp), m_applet);

    // Without its header the file counts for nothing.
    constexpr uint64_t kHeader = c_ias_file_info_list::kHeaderSize;
    if (m_applet.update_binary(kHeader, content.GetLength() - kHeader, content.GetData() + kHeader) &&
        m_applet.update_binary(0, kHeader, content.GetData()))
        return;
    // Kept before delete_file() can replace it.
    const unsigned long error = m_applet.get_last_error();
    (void)m_applet.delete_file(0); // The caller hears of the first failure.
    throw c_ias_exception(error);
}
