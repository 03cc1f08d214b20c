/// The card library: the older module's only way to the eiD card. This header gathers what a token calls.
///
///     CCardContext card;
///     CCardBuffer certificate;
///     BKMD_RESULT result = BKMD_CardInitStruct(card, handle, transmit);
///     if (result == 0)
///         result = BKMD_CheckAppletSelection(card);
///     if (result == 0)
///         result = BKMD_ReadFile(card, BK_MD_DIR_MSCP, "ksc00", &certificate);
///
/// The library has no global state, takes no lock, writes no log and throws nothing. The caller holds the card's
/// transaction. What the library allocates comes back in owners that free it by themselves.
#pragma once

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/applet/pin_commands.h"
#include "base/cardlib/applet/pin_lookup.h"
#include "base/cardlib/containers/card_cleanup.h"
#include "base/cardlib/containers/card_rsa.h"
#include "base/cardlib/containers/container_keys.h"
#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/containers/container_usage.h"
#include "base/cardlib/containers/device_certificate.h"
#include "base/cardlib/containers/key_import.h"
#include "base/cardlib/files/cache_file.h"
#include "base/cardlib/files/card_files.h"
#include "base/cardlib/secure/secure_session.h"
