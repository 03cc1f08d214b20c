/// The names and constants of PKCS#11, and the few that the packaged header lacks.
#pragma once

#include <p11-kit/pkcs11.h>
