/// Who may create a file, and the access rules that new files and directories get.
#pragma once

#include "ias/card/ias_card.h"

/// `role` is one of MD_DIRECTORY_*. False also when the card has no security environment for it.
[[nodiscard]] bool BuildDirectoryAccess(c_ias_card& card, unsigned long role, c_ias_amb_df& rules);
/// `access` is one of MD_FILE_*.
[[nodiscard]] bool BuildFileAccess(c_ias_card& card, unsigned long access, c_ias_amb_ef& rules);
bool IsKnownFileAccess(unsigned long access);

/// Whether those who are authenticated now may write and delete a file of these parameters. False also for rules that
/// don't tell.
[[nodiscard]] bool MayWriteAndDelete(c_ias_card& card, const c_ias_fcp& fcp);
/// Whether a file of these parameters can be read without a PIN. False also for rules that don't tell.
[[nodiscard]] bool MayEveryoneRead(const c_ias_fcp& fcp);

// These throw c_ias_exception.

/// Whoever owns files of this access is authenticated; else kScardSecurityViolation.
void RequireFileCreator(c_ias_applet& applet, unsigned long access);
void SetAccessRules(c_ias_fcp& fcp, const c_ias_amb& rules);
