/// This edition remembers no signature PIN, and its dialogs never offer to.
#include "token_ias/login/pin_cache.h"

CPinCache::CPinCache(CP11CardToken& token, CCardAccess&) : m_token(token) {}

void CPinCache::initPinCache() {}

void CPinCache::resetPinCache() {}

void CPinCache::clearPinCache() {}

void CPinCache::setPinCacheParams(CUIPinManagerCore&) {}

void CPinCache::getPinCacheResult(CUIPinManagerCore&, uint64_t) {}
