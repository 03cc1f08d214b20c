#include "proxy/dynamic_library.h"

#include <cstring>
#include <dlfcn.h>
#include <gtest/gtest.h>

namespace {

bool IsInMemory() { return dlopen(FIRST_MODULE, RTLD_NOW | RTLD_NOLOAD) != nullptr; }

} // namespace

TEST(DynamicLibrary, ClosesWhatItHasOpened)
{
    {
        CDynamicLibrary library;
        EXPECT_TRUE(library.Load(FIRST_MODULE));
        EXPECT_TRUE(library.Load());
        EXPECT_NE(nullptr, library.GetAddress("GetFakeModule"));
        EXPECT_TRUE(library.Unload(false));
        EXPECT_TRUE(library.IsLoaded());

        CDynamicLibrary borrower;
        void* handle = library.Detach();
        EXPECT_TRUE(borrower.Attach(handle, 0));
        EXPECT_TRUE(library.Attach(handle, 1));
    }
    EXPECT_FALSE(IsInMemory());
}

TEST(DynamicLibrary, TellsWhatWentWrong)
{
    CDynamicLibrary library(FIRST_MODULE, true);
    EXPECT_EQ(nullptr, library.GetAddress("NoSuchFunction"));
    EXPECT_EQ(kErrorProcedureNotFound, library.GetLastError());
    EXPECT_FALSE(library.Load("/no/such.so")) << "takes the place of the other one";
    EXPECT_EQ(kErrorModuleNotFound, library.GetLastError());
    EXPECT_NE(nullptr, strstr(library.GetErrorText(), "/no/such.so"));
    EXPECT_FALSE(library.Unload(true));
    EXPECT_EQ(kErrorInvalidHandle, library.GetLastError());
    EXPECT_FALSE(library.Load(""));
    EXPECT_EQ(kErrorInvalidParameter, library.GetLastError());
    EXPECT_FALSE(IsInMemory());
}
