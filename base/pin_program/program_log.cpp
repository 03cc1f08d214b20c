#include "uipinprovider/program_log.h"

#include "base/ground/trace_sink.h"
#include "common/configurator.h"
#include "common/edition.h"

void OpenProgramLog()
{
    if (const std::optional<std::string> setting = CConfigurator(kEdition.configPath).GetText("LogP11PinProvider"))
        OpenTraceLog(*setting);
}

void CloseProgramLog() { CloseTraceLog(); }
