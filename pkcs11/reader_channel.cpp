/*
 * Makes a new PC/SC channel at each call and hands it over.
 */
#include "pkcs11/reader_channel.h"

#include "reader/channel_pcsc.h"

std::unique_ptr<CChannel> CreateReaderChannel() { return std::make_unique<CChannelPCSC>(); }
