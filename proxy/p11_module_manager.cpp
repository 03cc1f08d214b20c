#include "proxy/p11_module_manager.h"

#include <cstring>
#include <memory>

namespace {

bool IsSamePath(const char* one, const char* other)
{
    return one == nullptr || other == nullptr ? one == other : strcmp(one, other) == 0;
}

} // namespace

CP11Module* CP11ModuleManager::AddModule(const char* path)
{
    if (CP11Module* known = FindModule(path))
        return known;
    auto module = std::make_unique<CP11Module>(nullptr);
    return module->Load(path) == CKR_OK && AddModule(module.get()) ? module.release() : nullptr;
}

bool CP11ModuleManager::AddModule(CP11Module* module)
{
    for (CP11Module* known : m_modules)
        if (known == module)
            return false;
    return m_modules.PushBack(module);
}

CP11Module* CP11ModuleManager::FindModule(const char* path) const
{
    for (CP11Module* module : m_modules)
        if (IsSamePath(module->GetPath(), path))
            return module;
    return nullptr;
}

CP11Module* CP11ModuleManager::RemoveModule(const char* path)
{
    CP11Module* module = FindModule(path);
    RemoveModule(module);
    return module;
}

void CP11ModuleManager::RemoveAll()
{
    while (m_modules.GetCount() > 0) {
        CP11Module* first = *m_modules.Begin();
        RemoveModule(first);
        delete first;
    }
}

CP11Module* CP11ModuleManager::GetNextModule(int* cursor) const
{
    int position = -1;
    for (CP11Module* module : m_modules)
        if (++position == *cursor + 1) {
            *cursor = position;
            return module;
        }
    return nullptr;
}
