#include "editions/edition.h"

// Each test has a folder of its own, and settings in it.
const edition_identity kEdition = {"test", "1", "talvotest.cfg", "", ""};
