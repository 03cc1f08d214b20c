#include "common/edition.h"

// Each test has a folder of its own, and settings in it.
const edition_identity kEdition = {"test", "1", "talvotest.cfg", "", ""};

// Asked by the sanitizers. The toolkit's libraries are not made for them, and the one for fonts never gives back its
// caches.
extern "C" const char* __tsan_default_options() { return "ignore_noninstrumented_modules=1"; }
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }
