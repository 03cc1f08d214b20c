/*
 * Answers no for every token, so no session asks for exclusive use.
 */
#include "token_ias/variant/exclusive_mode.h"

bool isExclusiveModeNeeded(const CP11Token&) { return false; }
