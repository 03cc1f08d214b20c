#include "uipinprovider/program_log.h"

#include "common/edition.h"
#include "common/log/log_from_config.h"
#include "common/log/logger.h"

namespace {

std::unique_ptr<CLogger> g_logger;

} // namespace

void OpenProgramLog()
{
    g_logger = InitLogFromConfig(kEdition.configPath, "LogP11PinProvider");
    g_pLogger = g_logger.get();
}

void CloseProgramLog()
{
    g_pLogger = nullptr;
    g_logger.reset();
}
