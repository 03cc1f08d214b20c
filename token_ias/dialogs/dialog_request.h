/// One dialog of CPinDialogs while it is prepared and shown.
#pragma once

#include "md/card_wrapper.h"
#include "pinui/module/ui_pin_manager.h"
#include "pinui/ui_pin_provider.h"
#include "token_ias/dialogs/pin_dialogs.h"

/// While it lives, its manager is that of the dialog in progress. Its end releases the provider and the PIN pad's
/// context.
struct CPinDialogs::dialog_request
{
    /// Tells the manager whose PIN it asks for.
    dialog_request(CPinDialogs& dialogs, CUIPinManager& dialogManager, unsigned long pinRole,
                   unsigned long requestFlags);
    ~dialog_request();

    bool Has(unsigned long flag) const { return (flags & flag) != 0; }

    CUIPinManager& manager;
    const unsigned long role;
    unsigned long flags; // MD_PIN_FLAG_*
    CMDWrapper wrapper;
    const bool hasGui;
    std::unique_ptr<CUIPinProvider> provider;
    bool isBound = false; // the manager to the provider

private:
    CPinDialogs& m_dialogs;
};
