/// How a reader's PIN pad is spoken to: through control codes, or through commands that the reader keeps for itself.
#pragma once

#include "reader/channel.h"

/// Asks the reader to do what the feature stands for. The code is that of the feature table.
bool CallPinPadFeature(CChannel* channel, CCardConnection* connection, unsigned long feature, uint32_t code,
                       const CBuffer& in, CBuffer& answer);

/// For a number below kPinPadFeatureCount.
const char* GetPinPadFeatureName(unsigned long feature);
