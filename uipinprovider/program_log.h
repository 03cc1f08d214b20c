/// The log of the PIN-entry program. Each generation has another logger.
#pragma once

/// Opens the log that the edition's settings ask for under "LogP11PinProvider", if they do.
void OpenProgramLog();
void CloseProgramLog();
