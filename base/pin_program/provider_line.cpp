#include "pinui/generation.h"

const bool kLogsProviderOfRefusal = false;
