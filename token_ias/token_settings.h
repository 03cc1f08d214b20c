/// The settings that the IAS token reads when its card is inserted.
#pragma once

class CP11Token;

/// From the files of CKA_IAS_TOKEN_CONFIGURATION_PATH into the token's attributes. A missing key changes nothing.
void ReadTokenSettings(CP11Token& token);
