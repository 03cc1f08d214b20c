/// What the load and unload hooks of a card module do with its log. Each generation has another logger.
#pragma once

/// Opens the log that the edition's settings ask for, and writes its first lines.
void OpenModuleLog();
/// Before the unload hook finalises the module.
void LogModuleUnloading();
/// The last step of the unload hook.
void CloseModuleLog();
