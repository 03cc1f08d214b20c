/// A step between the two hooks of a notifier.
#pragma once

#include "md/card_notify.h"

/// Runs the steps and tells their result to the End hook; a failure is then thrown on.
template <typename Steps>
void RunAndTell(CMDNotify& notify, bool (CMDNotify::*end)(unsigned long result), const Steps& steps)
{
    const unsigned long error = get_error_of(steps);
    (notify.*end)(error);
    require_ias(error == 0, error);
}
