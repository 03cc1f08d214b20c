#include "pinui/comm_address.h"

#include <cstring>
#include <sys/socket.h>

std::string GetCommChannelName(ECommChannel channel, const char* callerId, const char* baseName)
{
    static constexpr const char* kWords[] = {".cmd.", ".notify.", ".event."};
    return std::string("\\\\.\\pipe\\Brenk+\\") + baseName + kWords[static_cast<int>(channel)] + callerId;
}

bool SetCommAddress(const char* name, sockaddr_un* address)
{
    *address = {};
    address->sun_family = AF_UNIX;
    const size_t size = strlen(name) + 1;
    if (size > sizeof address->sun_path - 1) // behind the zero byte that makes the name abstract
        return false;
    memcpy(address->sun_path + 1, name, size);
    return true;
}

pid_t GetCommPeerProcess(int connection)
{
    ucred credentials = {};
    socklen_t size = sizeof credentials;
    return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &credentials, &size) == 0 ? credentials.pid : 0;
}
