/// The driver's face to pcscd, which knows each reader by its logical unit number.
extern "C" { // the header has no guard for C++
#include <PCSC/ifdhandler.h>
}
#include <PCSC/reader.h>

#include "tests/card/reader_driver/reader.h"

#include <cstring>
#include <map>
#include <memory>
#include <mutex>

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

std::mutex g_lock;
std::map<DWORD, std::shared_ptr<Reader>> g_readers;

std::shared_ptr<Reader> find(DWORD lun)
{
    std::lock_guard<std::mutex> lock(g_lock);
    const auto found = g_readers.find(lun);
    return found == g_readers.end() ? nullptr : found->second;
}

/// pcscd's polling thread waits here, so that a change is seen at once. When the reader goes, pcscd cancels the thread.
/// That must happen here: elsewhere it may hold a lock of pcscd's own, and then nobody gets an answer any more.
RESPONSECODE waitForCardChange(DWORD lun, int timeout)
{
    const std::shared_ptr<Reader> reader = find(lun);
    if (!reader)
        return IFD_NO_SUCH_DEVICE;
    pthread_setcancelstate(PTHREAD_CANCEL_ENABLE, nullptr);
    reader->waitForCardChange(timeout);
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
    return IFD_SUCCESS;
}

RESPONSECODE put(const void* data, size_t size, PUCHAR out, PDWORD length)
{
    const DWORD room = *length;
    *length = 0;
    if (room < size)
        return IFD_ERROR_INSUFFICIENT_BUFFER;
    std::memcpy(out, data, size);
    *length = size;
    return IFD_SUCCESS;
}

template <typename Value>
RESPONSECODE put(const Value& value, PUCHAR out, PDWORD length)
{
    return put(&value, sizeof value, out, length);
}

} // namespace

/// pcscd names the device as the stand-in for libudev tells it: "usb:1234/0001:libudev:0:SOCKET".
EXPORT RESPONSECODE IFDHCreateChannelByName(DWORD lun, LPSTR device)
{
    const char* colon = std::strrchr(device, ':');
    auto reader = std::make_shared<Reader>(colon != nullptr ? colon + 1 : device);
    if (!reader->isListening())
        return IFD_COMMUNICATION_ERROR;
    std::lock_guard<std::mutex> lock(g_lock);
    g_readers[lun] = std::move(reader);
    return IFD_SUCCESS;
}

EXPORT RESPONSECODE IFDHCreateChannel(DWORD, DWORD) { return IFD_COMMUNICATION_ERROR; }

EXPORT RESPONSECODE IFDHCloseChannel(DWORD lun)
{
    std::lock_guard<std::mutex> lock(g_lock);
    g_readers.erase(lun);
    return IFD_SUCCESS;
}

EXPORT RESPONSECODE IFDHGetCapabilities(DWORD lun, DWORD tag, PDWORD length, PUCHAR out)
{
    const std::shared_ptr<Reader> reader = find(lun);
    if (!reader && (tag == TAG_IFD_ATR || tag == SCARD_ATTR_ATR_STRING || tag == SCARD_ATTR_CURRENT_PROTOCOL_TYPE))
        return IFD_NO_SUCH_DEVICE;
    switch (tag) {
    case TAG_IFD_ATR:
    case SCARD_ATTR_ATR_STRING:
        return put(reader->atr().data(), reader->atr().size(), out, length);
    case TAG_IFD_SIMULTANEOUS_ACCESS:
        return put(UCHAR{16}, out, length);
    case TAG_IFD_THREAD_SAFE:
    case TAG_IFD_SLOTS_NUMBER:
    case TAG_IFD_POLLING_THREAD_KILLABLE:
        return put(UCHAR{1}, out, length);
    case TAG_IFD_POLLING_THREAD_WITH_TIMEOUT:
        return put(&waitForCardChange, out, length);
    case SCARD_ATTR_VENDOR_NAME:
        return put("Test", 5, out, length);
    case SCARD_ATTR_CURRENT_PROTOCOL_TYPE:
        return put(DWORD{reader->protocol()}, out, length);
    default:
        return IFD_ERROR_TAG;
    }
}

EXPORT RESPONSECODE IFDHSetCapabilities(DWORD, DWORD, DWORD, PUCHAR) { return IFD_NOT_SUPPORTED; }

EXPORT RESPONSECODE IFDHSetProtocolParameters(DWORD lun, DWORD protocol, UCHAR, UCHAR, UCHAR, UCHAR)
{
    const std::shared_ptr<Reader> reader = find(lun);
    if (!reader)
        return IFD_NO_SUCH_DEVICE;
    reader->setProtocol(protocol);
    return IFD_SUCCESS;
}

EXPORT RESPONSECODE IFDHICCPresence(DWORD lun)
{
    const std::shared_ptr<Reader> reader = find(lun);
    return reader && reader->hasCard() ? IFD_ICC_PRESENT : IFD_ICC_NOT_PRESENT;
}

EXPORT RESPONSECODE IFDHPowerICC(DWORD lun, DWORD action, PUCHAR atr, PDWORD length)
{
    const std::shared_ptr<Reader> reader = find(lun);
    *length = 0;
    if (!reader)
        return IFD_NO_SUCH_DEVICE;
    if (action == IFD_POWER_DOWN) {
        reader->powerOff();
        return IFD_SUCCESS;
    }
    const std::optional<Bytes> answer = reader->powerOn(action == IFD_RESET);
    if (!answer)
        return IFD_ERROR_POWER_ACTION;
    *length = MAX_ATR_SIZE;
    return put(answer->data(), answer->size(), atr, length);
}

EXPORT RESPONSECODE IFDHTransmitToICC(DWORD lun, SCARD_IO_HEADER, PUCHAR in, DWORD inLength, PUCHAR out,
                                      PDWORD outLength, PSCARD_IO_HEADER)
{
    const std::shared_ptr<Reader> reader = find(lun);
    const std::optional<Bytes> answer = reader ? reader->transmit(Bytes(in, in + inLength)) : std::nullopt;
    if (answer)
        return put(answer->data(), answer->size(), out, outLength);
    *outLength = 0;
    return IFD_COMMUNICATION_ERROR;
}

EXPORT RESPONSECODE IFDHControl(DWORD lun, DWORD code, PUCHAR in, DWORD inLength, PUCHAR out, DWORD outSize,
                                LPDWORD outLength)
{
    const std::shared_ptr<Reader> reader = find(lun);
    const std::optional<Bytes> answer =
        reader ? reader->control(static_cast<uint32_t>(code), Bytes(in, in + inLength)) : std::nullopt;
    *outLength = answer ? outSize : 0;
    return answer ? put(answer->data(), answer->size(), out, outLength) : IFD_ERROR_NOT_SUPPORTED;
}
