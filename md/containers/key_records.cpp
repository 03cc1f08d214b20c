/// Making room in the records of keys, emptying them, and telling whether they are complete.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/containers/curve_values.h"

#include <algorithm>

namespace {

// Logs entry and exit around a change, and skips the change for a null record, so the callers'
// lambdas may dereference it without a check. The name is passed in because __func__ inside a
// lambda or this template would name something else.
template <typename Record, typename Change>
void ChangeRecord(const char* name, Record* record, const Change& change)
{
    LogEnter("CMDWrapper::%s(%p)\n", name, static_cast<void*>(record));
    if (record != nullptr)
        change();
    LogLeave("CMDWrapper::%s( )\n", name);
}

template <typename Record>
void Empty(Record* record)
{
    // Assigning a value-initialized record drops the contents and resets the lengths too, so a
    // following Alloc makes no room until new lengths are set.
    ChangeRecord("Release", record, [=] { *record = {}; });
}

// Only an empty value is sized, from the length the record already carries. With length 32 and no
// bytes it gets 32 bytes; a value that already has bytes keeps them, so calling Alloc twice does
// not disturb the data.
void MakeRoom(MD_BUFFER& value)
{
    if (value.bytes.empty())
        value.bytes.resize(value.length);
}

} // namespace

void CMDWrapper::Alloc(MD_ECC_PARAMS* params)
{
    ChangeRecord(__func__, params, [=] {
        for (const md_curve_value& value : kCurveValues)
            MakeRoom(params->*value.member);
    });
}

void CMDWrapper::Alloc(MD_ECC_PUBLIC_KEY* key)
{
    ChangeRecord(__func__, key, [=] {
        // The nested call handles the curve values and writes its own pair of log lines.
        Alloc(&key->params);
        MakeRoom(key->point);
    });
}

void CMDWrapper::Alloc(MD_RSA_PUBLIC_KEY* key)
{
    ChangeRecord(__func__, key, [=] {
        MakeRoom(key->modulus);
        MakeRoom(key->publicExponent);
    });
}

void CMDWrapper::Release(MD_ECC_PARAMS* params) { Empty(params); }
void CMDWrapper::Release(MD_ECC_PUBLIC_KEY* key) { Empty(key); }
void CMDWrapper::Release(MD_RSA_PUBLIC_KEY* key) { Empty(key); }
void CMDWrapper::Release(MD_KOV_DATA* origin) { Empty(origin); }

bool CMDWrapper::IsComplete(const MD_ECC_PARAMS* params)
{
    LogEnter("CMDWrapper::IsComplete(%p)\n", static_cast<const void*>(params));
    // Dereferences params, which is sound only because the null check stands before none_of in the
    // && chain below.
    const auto isMissing = [=](const md_curve_value& value) { return (params->*value.member).bytes.empty(); };
    return Leave(__func__, params != nullptr && params->oid[0] != 0 &&
                               std::none_of(std::begin(kCurveValues), std::end(kCurveValues), isMissing));
}

bool CMDWrapper::IsComplete(const MD_ECC_KEY_DATA* key)
{
    LogEnter("CMDWrapper::IsComplete(%p)\n", static_cast<const void*>(key));
    // The curve must be complete, but one of the two key values is enough: a public point alone or
    // a private value alone passes.
    return Leave(__func__,
                 key != nullptr && IsComplete(&key->params) && (IsGiven(key->point) || IsGiven(key->privateValue)));
}
