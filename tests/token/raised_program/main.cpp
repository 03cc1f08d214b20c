/// A set-user-id program that needs a PIN dialog: raised_program owner|user PROGRAM. It first becomes the owner of its
/// file entirely, or its user again. It ends with 0 when it may start the PIN program, which its signature lies beside.
#include "token/pins/pin_program.h"

#include <unistd.h>

int main(int, char** arguments)
{
    const uid_t id = arguments[1] == std::string("owner") ? geteuid() : getuid();
    const std::string program = arguments[2];
    return setresuid(id, id, id) == 0 && CheckPinProgram(program, program + ".sig") ? 0 : 1;
}
