/// Whether an edition keeps other programs off the card for as long as a session is open.
#pragma once

class CP11Token;

/// Asked when the first session opens and when the last one closes.
bool isExclusiveModeNeeded(const CP11Token& token);
