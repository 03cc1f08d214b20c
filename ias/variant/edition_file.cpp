#include "ias/card/expected_files.h"

const s_ias_expected_file* const kEditionFile = nullptr;
