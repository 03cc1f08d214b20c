/// A PKCS#11 module as a program loads it.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

/// Loaded for the length of a scope. Use it like a pointer to the function list: `module->C_Initialize(nullptr)`.
class CLoadedModule
{
public:
    // RTLD_NOW makes a module with unresolved functions fail here and not in the middle of a test;
    // RTLD_LOCAL keeps its names from serving other libraries.
    explicit CLoadedModule(const std::string& path) : m_library(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL))
    {
        // A constructor can't return a failure, and every later call would need the function list,
        // so the whole program ends.
        if (m_library == nullptr) {
            ADD_FAILURE() << dlerror();
            abort();
        }
        GetSymbol<CK_C_GetFunctionList>("C_GetFunctionList")(&m_functions);
    }
    ~CLoadedModule() { Unload(); }

    // A copy would close the same library a second time.
    CLoadedModule(const CLoadedModule&) = delete;
    CLoadedModule& operator=(const CLoadedModule&) = delete;

    // May be called before the destructor, which then finds null and does nothing. Pointers into
    // the module must not be used afterwards.
    void Unload()
    {
        if (m_library != nullptr)
            dlclose(m_library);
        m_library = nullptr;
    }

    CK_FUNCTION_LIST* operator->() const { return m_functions; }
    CK_FUNCTION_LIST* GetFunctions() const { return m_functions; }

    std::vector<CK_SLOT_ID> GetSlots(CK_BBOOL tokenPresent) const
    {
        CK_SLOT_ID slots[16];
        // Goes in as the room in the array and comes back as the number of slots.
        CK_ULONG count = std::size(slots);
        EXPECT_EQ(CKR_OK, m_functions->C_GetSlotList(tokenPresent, slots, &count));
        return {slots, slots + count};
    }

    template <typename Function>
    Function GetSymbol(const char* name) const
    {
        return reinterpret_cast<Function>(dlsym(m_library, name));
    }

private:
    void* m_library;
    CK_FUNCTION_LIST* m_functions = nullptr;
};
