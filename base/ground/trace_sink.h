/// Puts the trace logger behind the log functions of the shared rooms.
#pragma once

#include <string>

/// Opens the trace log with the value of a setting. Shared code logs from then on, if a target could be opened.
void OpenTraceLog(const std::string& setting);
void CloseTraceLog();
