/// A PIN pad without a reader: stands in for CPinPad in this test program and does what the test has laid down.
#pragma once

#include "reader/pinpad.h"

#include <functional>

struct fake_pin_pad
{
    bool isThere = false;
    unsigned long capability = 0; // the only one it has
    unsigned long initError = 0;
    unsigned long doError = 0;
    bool isActive = true; // once started
    int outcome = PINPAD_RESULT_OK;
    std::function<void(CPinPadProcessHandler&)> play; // when the entry starts

    // What it was asked.
    unsigned long operation = 0;
    bool isCancelled = false;
};
extern fake_pin_pad g_fakePinPad;
