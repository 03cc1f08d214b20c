#include "base/cardlib/transport/known_answers.h"

#include "base/cardlib/applet/card_info.h"
#include "base/cardlib/files/file_names.h"
#include "base/cardlib/transport/apdu_transport.h"

namespace {

enum class EKind
{
    Information,        // about the card, its PINs or its change counters
    LastingInformation, // the answer is the same until a counter moves
    LastingQuestion,    // likewise, about files and keys
    Question,
    GetResponse,
    Other, // may change the card
};

uint8_t GetSw1(const CBuffer& answer)
{
    return answer.GetLength() < kStatusWordLength ? 0 : answer.GetData()[answer.GetLength() - kStatusWordLength];
}

/// Their attributes are rewritten without raising a counter, and a copy stands beside the file meanwhile.
bool IsContainerFile(const char* directory, const char* file)
{
    const cardlib::file_path path{directory, file};
    return path.directory == BK_MD_DIR_VENDOR && (path.file.StartsWith("cont") || path.file.StartsWith("~cont"));
}

EKind GetKindOfFileQuestion(const CBuffer& command)
{
    if (command.GetLength() < kApduDataOffset + 2 * kNameFieldLength) // it is about a directory
        return EKind::LastingQuestion;
    const char* directory = reinterpret_cast<const char*>(command.GetData()) + kApduDataOffset;
    const char* file = directory + kNameFieldLength;
    const bool isInRoot = *directory == '\0'; // the cache file itself
    if (isInRoot)
        return EKind::Information;
    return IsContainerFile(directory, file) ? EKind::Question : EKind::LastingQuestion;
}

EKind GetKind(const CBuffer& command)
{
    const uint8_t* bytes = command.GetData();
    if (command.GetLength() < kApduHeaderLength)
        return EKind::Other;
    if (bytes[0] != kAppletClass)
        return bytes[1] == kInsGetResponse ? EKind::GetResponse : EKind::Other;
    switch (bytes[1]) {
    case 0x10: // get information
        switch (bytes[2]) {
        case BK_MD_INFO_TYPE_CONTAINERS:
        case BK_MD_INFO_TYPE_DEVICE_DATA:
        case BK_MD_INFO_TYPE_FILES:
        case BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS:
            return EKind::LastingInformation;
        default:
            return EKind::Information;
        }
    case 0x74: // read key
        return EKind::LastingQuestion;
    case 0xA4: // read file
    case 0xAA: // file information, list directory
        return GetKindOfFileQuestion(command);
    default:
        return EKind::Other;
    }
}

} // namespace

bool IsQuestion(const CBuffer& command)
{
    const EKind kind = GetKind(command);
    return kind != EKind::GetResponse && kind != EKind::Other;
}

void CKnownAnswers::Begin(unsigned long epoch, uint32_t counters)
{
    if (counters != m_counters)
        m_answers.clear();
    m_counters = counters;
    m_epoch = epoch;
}

void CKnownAnswers::Forget()
{
    m_answers.clear();
    m_information.clear();
    m_memory = nullptr;
    m_isRepeated = false;
}

bool CKnownAnswers::Find(unsigned long epoch, const CBuffer& command, CBuffer& answer)
{
    const EKind kind = GetKind(command);
    if (epoch != m_epoch || kind == EKind::Other)
        m_epoch = 0;
    const bool isInformation = kind == EKind::Information || kind == EKind::LastingInformation;
    const bool isLasting = kind == EKind::LastingInformation || kind == EKind::LastingQuestion;
    if (epoch != m_informationEpoch) {
        m_informationEpoch = epoch;
        m_information.clear();
        m_memory = nullptr; // a GET RESPONSE fetches the answer to what the reader has sent
    }
    if (kind != EKind::GetResponse && !m_isRepeated) {
        if (!isInformation)
            m_information.clear();
        m_question.clear();
        m_memory = isLasting && m_epoch != 0 ? &m_answers : isInformation && epoch != 0 ? &m_information : nullptr;
    }
    if (m_memory == nullptr)
        return false;
    m_question.insert(m_question.end(), command.GetData(), command.GetData() + command.GetLength());
    const auto known = m_memory->find(m_question);
    if (known == m_memory->end())
        return false;
    m_isRepeated = !m_isRepeated && GetSw1(known->second) == kSw1WrongLe;
    return answer.Set(known->second);
}

void CKnownAnswers::Learn(unsigned long epoch, const CBuffer& command, const CBuffer& answer)
{
    const uint8_t sw1 = GetSw1(answer);
    m_isRepeated = !m_isRepeated && sw1 == kSw1WrongLe;
    if (m_memory == nullptr)
        return;
    if (epoch == m_informationEpoch && (sw1 == kSw1Success || sw1 == kSw1MoreData || sw1 == kSw1WrongLe))
        (*m_memory)[m_question] = answer;
    else if (m_question.size() > command.GetLength())
        Forget(); // or the next reading would begin in memory and go on with the card
}
