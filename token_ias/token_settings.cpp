/*
 * Loads the shared settings first, then the KOV version, and last marks the token when the running
 * program stands in one of two configured lists.
 */
#include "token_ias/token_settings.h"

#include "common/bytes/blob_tokenizer.h"
#include "common/linux/process_info.h"
#include "common/log/log.h"
#include "pkcs11/slots/token.h"
#include "token/token_settings.h"
#include "token_ias/token_attributes.h"

#include <strings.h>

namespace {

constexpr size_t kMaxProgramName = 260;

/// Sets the attribute when the key's list, separated by commas, names the program. Case doesn't count.
void NoteListedProgram(CP11Token& token, const char* key, const char* program, CK_ATTRIBUTE_TYPE type)
{
    CBlobTokenizer names(ReadTextSetting(token, key).value_or("").c_str());
    // A match doesn't end the loop; a name listed twice only sets the same 1 again.
    while (const char* name = names.NextToken(","))
        if (strcasecmp(name, program) == 0)
            token.SetULong(type, 1);
}

} // namespace

void ReadTokenSettings(CP11Token& token)
{
    ReadSharedSettings(token);
    if (const auto version = ReadNumberSetting(token, "KOVV")) {
        LogPrint(LOG_INFO, "Config[KOVVer] : %d\n", static_cast<int>(*version));
        token.SetULong(CKA_IAS_KOV_VERSION, *version);
    }

    char program[kMaxProgramName];
    // Without a program name there is nothing to compare with the lists, so both attributes keep
    // their values. The settings read above stay in force.
    if (!GetExecutablePath(false, program, sizeof program))
        return;
    NoteListedProgram(token, "APCUP", program, CKA_IAS_PIN_APCUP);
    NoteListedProgram(token, "APCUPL", program, CKA_IAS_PIN_APCUPL);
}
