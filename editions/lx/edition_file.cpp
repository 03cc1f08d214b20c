/// The cards of this edition note in one more file which PINs still have their default values.
#include "ias/card/expected_files.h"

namespace {

constexpr s_ias_expected_file kPinCf = {kLayoutPinCf, 0x3F00, 0x0011, "pincf"};

} // namespace

const s_ias_expected_file* const kEditionFile = &kPinCf;
