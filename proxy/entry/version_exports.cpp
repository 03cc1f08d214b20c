// What installers and support tools ask; it works before anything is initialised.

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED const char* getVersionString() { return "1,9,24,0521"; }
EXPORTED const char* getVersionStringCompact() { return "1,9,24"; }
EXPORTED const char* getBuildType() { return ""; }
