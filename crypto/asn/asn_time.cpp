#include "crypto/asn/asn_time.h"

#include "crypto/asn/asn_codecs.h"
#include "crypto/asn/asn_internal.h"

#include <cstdio>
#include <cstring>
#include <ctime>

namespace {

enum class EYear
{
    TwoDigits,  // UTCTime: 1950 to 2049
    FourDigits, // GeneralizedTime
};

/// Reads a time text from left to right; every step fails at the first character that doesn't fit.
class CTimeReader
{
public:
    CTimeReader(const void* text, size_t size)
        : m_next(static_cast<const char*>(text)), m_end(static_cast<const char*>(text) + size)
    {}

    /// The fields as written, and how far they are ahead of UTC.
    bool Read(EYear year, struct tm* fields, int* offset_minutes)
    {
        *fields = {};
        *offset_minutes = 0;
        if (!ReadYear(year, &fields->tm_year) || !ReadField(1, 12, &fields->tm_mon) ||
            !ReadField(1, 31, &fields->tm_mday) || !ReadField(0, 23, &fields->tm_hour) ||
            !ReadField(0, 59, &fields->tm_min))
            return false;
        fields->tm_mon -= 1;

        if (IsDigit()) {
            if (!ReadField(0, 59, &fields->tm_sec) || (year == EYear::FourDigits && !SkipFraction()))
                return false;
            if (m_next == m_end)
                return true;
        }
        return ReadZone(offset_minutes);
    }

private:
    bool IsDigit() const { return m_next != m_end && *m_next >= '0' && *m_next <= '9'; }

    bool Take(char c)
    {
        const bool found = m_next != m_end && *m_next == c;
        m_next += found;
        return found;
    }

    bool ReadField(int least, int most, int* value)
    {
        *value = 0;
        for (int i = 0; i < 2; ++i) {
            if (!IsDigit())
                return false;
            *value = *value * 10 + (*m_next++ - '0');
        }
        return *value >= least && *value <= most;
    }

    bool ReadYear(EYear form, int* years_since_1900)
    {
        int century = 0;
        int year = 0;
        if ((form == EYear::FourDigits && !ReadField(0, 99, &century)) || !ReadField(0, 99, &year))
            return false;
        if (form == EYear::TwoDigits)
            century = year >= 50 ? 19 : 20;
        *years_since_1900 = century * 100 + year - 1900;
        return true;
    }

    bool SkipFraction()
    {
        if (!Take('.'))
            return true;
        if (!IsDigit())
            return false;
        while (IsDigit())
            ++m_next;
        return true;
    }

    bool ReadZone(int* offset_minutes)
    {
        if (Take('Z'))
            return m_next == m_end;
        const bool ahead = Take('+');
        int hours = 0;
        int minutes = 0;
        if ((!ahead && !Take('-')) || !ReadField(0, 12, &hours))
            return false;
        if (m_next != m_end && !ReadField(0, 59, &minutes))
            return false;
        *offset_minutes = (ahead ? 1 : -1) * (hours * 60 + minutes);
        return m_next == m_end;
    }

    const char* m_next;
    const char* m_end;
};

bool IsTime(EYear year, const void* text, uint64_t length)
{
    struct tm fields;
    int offset_minutes;
    return text != nullptr && CTimeReader(text, length).Read(year, &fields, &offset_minutes);
}

int WriteFields(EYear year, const struct tm& fields, uint8_t* output)
{
    const int full_year = fields.tm_year + 1900;
    if (year == EYear::TwoDigits && (full_year < 1950 || full_year > 2049))
        return -1;
    char text[80];
    const int length =
        snprintf(text, sizeof text,
                 year == EYear::TwoDigits ? "%2.2d%2.2d%2.2d%2.2d%2.2d%2.2dZ" : "%4.4d%2.2d%2.2d%2.2d%2.2d%2.2dZ",
                 year == EYear::TwoDigits ? full_year % 100 : full_year, fields.tm_mon + 1, fields.tm_mday,
                 fields.tm_hour, fields.tm_min, fields.tm_sec);
    if (!IsTime(year, text, static_cast<uint64_t>(length)))
        return -1;
    return asn_encode_octets(text, static_cast<uint64_t>(length), output);
}

int EncodeText(EYear year, const void* input, uint64_t length, uint8_t* output)
{
    if (input == nullptr && length == 0) {
        const time_t now = time(nullptr);
        struct tm fields;
        return gmtime_r(&now, &fields) != nullptr ? WriteFields(year, fields, output) : -1;
    }
    return IsTime(year, input, length) ? asn_encode_octets(input, length, output) : -1;
}

int DecodeText(EYear year, const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return IsTime(year, content, length) ? asn_decode_octets(content, length, output, size) : -1;
}

int EncodeFields(EYear year, const void* input, uint64_t length, uint8_t* output)
{
    struct tm fields;
    if (input == nullptr || length != sizeof fields)
        return -1;
    memcpy(&fields, input, sizeof fields);
    return WriteFields(year, fields, output);
}

int DecodeFields(EYear year, const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    struct tm fields;
    int offset_minutes;
    if (content == nullptr || !CTimeReader(content, length).Read(year, &fields, &offset_minutes))
        return -1;
    if (offset_minutes != 0) {
        const time_t utc = timegm(&fields) - offset_minutes * 60;
        gmtime_r(&utc, &fields);
    }
    return asn_give_value(&fields, sizeof fields, output, size);
}

} // namespace

int asn_encode_utctime(const void* input, uint64_t length, uint8_t* output)
{
    return EncodeText(EYear::TwoDigits, input, length, output);
}

int asn_decode_utctime(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return DecodeText(EYear::TwoDigits, content, length, output, size);
}

int asn_encode_gentime(const void* input, uint64_t length, uint8_t* output)
{
    return EncodeText(EYear::FourDigits, input, length, output);
}

int asn_decode_gentime(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return DecodeText(EYear::FourDigits, content, length, output, size);
}

int asn_encode_utctime_tm(const void* input, uint64_t length, uint8_t* output)
{
    return EncodeFields(EYear::TwoDigits, input, length, output);
}

int asn_decode_utctime_tm(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return DecodeFields(EYear::TwoDigits, content, length, output, size);
}

int asn_encode_gentime_tm(const void* input, uint64_t length, uint8_t* output)
{
    return EncodeFields(EYear::FourDigits, input, length, output);
}

int asn_decode_gentime_tm(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return DecodeFields(EYear::FourDigits, content, length, output, size);
}
