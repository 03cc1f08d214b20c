/// Names and addresses of the three channels between a card module and its PIN-entry program.
#pragma once

#include <cstdint>
#include <string>
#include <sys/types.h>
#include <sys/un.h>

enum class ECommChannel
{
    Command, // served by the program: init, show, final
    Notify,  // served by the program: events for the open dialog
    Event,   // served by the module: OK and cancel
};

/// The base name of all channels, unless the program was started for a customer.
constexpr const char* kCommBaseName = "UIPinProvider";

/// `callerId` is the card module's process id in decimal.
std::string GetCommChannelName(ECommChannel channel, const char* callerId, const char* baseName = kCommBaseName);

/// An address in the abstract namespace, valid only at its full size. False for a name that doesn't fit.
bool SetCommAddress(const char* name, sockaddr_un* address);

/// The process that connected to, or listens on, the other end of a connection; 0 when that is unknown.
pid_t GetCommPeerProcess(int connection);
