/// Who is inside a loaded module: its load and unload hooks, and those who fork, must know.
#pragma once

/// One call of an exported function, from its first line to its last. Programs end with threads inside the module: the
/// unload hook lets them out before it takes the globals away.
class CModuleCall
{
public:
    /// The first call in a child process renews the globals.
    CModuleCall();
    ~CModuleCall();

    CModuleCall(const CModuleCall&) = delete;
    CModuleCall& operator=(const CModuleCall&) = delete;

    /// False once the module is shut: then there are no globals, and no log.
    bool IsAdmitted() const { return m_isAdmitted; }

private:
    bool m_isAdmitted;
};

/// Set while the unload hook runs.
extern int g_bUnloading;

/// All that the unload hook does, with the module's own first and last steps.
void DetachModule(void (*logUnloading)(), void (*freeGlobals)(), void (*closeLog)());

/// Each module's own. In a child process the locks may have owners that exist no more, and connections are the
/// parent's. There the module begins with new objects, as if it had never been initialised, and leaves the old ones
/// alone.
void RenewModuleGlobals();
