/// The evidence that a key pair was generated inside the card, while it is being collected.
#pragma once

#include "ias/card/key_gen_logger.h"

/// From CMDWrapper::KOV_Initialize to KOV_Release. It must not outlive the card object.
struct CMDKovSession
{
    explicit CMDKovSession(c_ias_applet_transport& recorded) : applet(recorded) {}
    ~CMDKovSession()
    {
        if (applet.get_apdu_logger() == &logger)
            applet.set_apdu_logger(nullptr);
    }

    CMDKovSession(const CMDKovSession&) = delete;
    CMDKovSession& operator=(const CMDKovSession&) = delete;

    c_ias_applet_transport& applet;
    c_ias_key_gen_logger logger;
    uint16_t fileSize = 0; // of the card's key-origin file
};
