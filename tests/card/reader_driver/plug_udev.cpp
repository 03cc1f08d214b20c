/// A stand-in for libudev, preloaded into pcscd, that makes a folder the USB bus: creating the file NAME there plugs a
/// reader in, deleting it pulls the reader out.
///
/// The folder stands in PLUG_DIR. The reader's driver gets PLUG_DIR/NAME.sock as its device. NAME ends in the number
/// that is the product's id, by which pcscd finds the reader's name in the driver's Info.plist.
#include <dirent.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <set>
#include <string>

#define EXPORT extern "C" __attribute__((visibility("default")))

struct udev_device
{
    std::string name;
    std::string node;
    std::string product;
    const char* action;
};

struct udev_list_entry
{
    std::string name;
    udev_list_entry* next;
};

namespace {

std::string busFolder()
{
    const char* folder = std::getenv("PLUG_DIR");
    return folder != nullptr ? folder : "/nonexistent";
}

udev_device* newDevice(const std::string& name, const char* action)
{
    std::string number = name.substr(name.find_last_not_of("0123456789") + 1);
    number.insert(0, number.size() < 4 ? 4 - number.size() : 0, '0');
    return new udev_device{name, busFolder() + "/" + name + ".sock", number, action};
}

bool isReader(const char* file) { return std::strchr(file, '.') == nullptr; }

int g_object; // whatever needs no content
int g_events = -1;
udev_list_entry* g_list;
std::set<std::string> g_readers; // that pcscd knows of

/// A reader that came while pcscd looked round the bus is told twice.
bool isNews(const std::string& name, bool added)
{
    return added ? g_readers.insert(name).second : g_readers.erase(name);
}

/// pcscd refuses a reader that comes back while a program's call still keeps the driver of the last one open.
void waitForLastDriver(const std::string& name)
{
    constexpr int kLongestWait = 1000;
    const std::string file = busFolder() + "/" + name + ".open";
    for (int i = 0; i < kLongestWait && access(file.c_str(), F_OK) == 0; ++i)
        usleep(1000);
}

} // namespace

EXPORT void* udev_new() { return &g_object; }
EXPORT void* udev_unref(void*) { return nullptr; }

EXPORT void* udev_monitor_new_from_netlink(void*, const char*) { return &g_object; }
EXPORT int udev_monitor_filter_add_match_subsystem_devtype(void*, const char*, const char*) { return 0; }
EXPORT int udev_monitor_enable_receiving(void*)
{
    g_events = inotify_init1(IN_CLOEXEC);
    return inotify_add_watch(g_events, busFolder().c_str(), IN_CREATE | IN_DELETE) < 0 ? -1 : 0;
}

EXPORT int udev_monitor_get_fd(void*) { return g_events; }

EXPORT udev_device* udev_monitor_receive_device(void*)
{
    // pcscd asks once each time that there is something to read, so this has room for one event and not for two.
    alignas(inotify_event) char buffer[sizeof(inotify_event) + 32];
    if (read(g_events, buffer, sizeof buffer) <= 0)
        return nullptr;
    const auto* event = reinterpret_cast<const inotify_event*>(buffer);
    const bool added = event->mask & IN_CREATE;
    if (event->len == 0 || !isReader(event->name) || !isNews(event->name, added))
        return nullptr;
    if (added)
        waitForLastDriver(event->name);
    return newDevice(event->name, added ? "add" : "remove");
}

EXPORT void* udev_enumerate_new(void*) { return &g_object; }
EXPORT void* udev_enumerate_unref(void*) { return nullptr; }
EXPORT int udev_enumerate_add_match_subsystem(void*, const char*) { return 0; }

EXPORT int udev_enumerate_scan_devices(void*)
{
    g_list = nullptr;
    if (DIR* folder = opendir(busFolder().c_str())) {
        while (const dirent* entry = readdir(folder))
            if (isReader(entry->d_name) && isNews(entry->d_name, true))
                g_list = new udev_list_entry{entry->d_name, g_list};
        closedir(folder);
    }
    return 0;
}

EXPORT udev_list_entry* udev_enumerate_get_list_entry(void*) { return g_list; }
EXPORT udev_list_entry* udev_list_entry_get_next(udev_list_entry* entry) { return entry->next; }
EXPORT const char* udev_list_entry_get_name(udev_list_entry* entry) { return entry->name.c_str(); }

EXPORT udev_device* udev_device_new_from_syspath(void*, const char* path) { return newDevice(path, nullptr); }
EXPORT udev_device* udev_device_get_parent_with_subsystem_devtype(udev_device* device, const char*, const char*)
{
    return device;
}
EXPORT udev_device* udev_device_unref(udev_device*) { return nullptr; } // parents are their own children: few, and left
EXPORT const char* udev_device_get_action(udev_device* device) { return device->action; }
EXPORT const char* udev_device_get_devnode(udev_device* device) { return device->node.c_str(); }
EXPORT const char* udev_device_get_sysname(udev_device* device) { return device->name.c_str(); }
EXPORT const char* udev_device_get_property_value(udev_device*, const char*) { return nullptr; }

EXPORT const char* udev_device_get_sysattr_value(udev_device* device, const char* attribute)
{
    const std::pair<const char*, const char*> values[] = {{"idVendor", "1234"},
                                                          {"idProduct", device->product.c_str()},
                                                          {"bInterfaceNumber", "00"},
                                                          {"bConfigurationValue", "1"}};
    for (const auto& [name, value] : values)
        if (std::strcmp(name, attribute) == 0)
            return value;
    return nullptr;
}
