/// The product as it is installed, for a test program that is built with CMAKE and BUILD_FOLDER.
#pragma once

#include "tests/common/temporary_folder.h"
#include "tests/support/own_namespace.h"

#include <gtest/gtest.h>

/// For the length of a scope this thread and those that it starts see the installation in the place of /usr/local.
class CInstallation
{
public:
    CInstallation()
    {
        // What 'cmake --install' runs, but for its list of installed files, by which a real installation is removed.
        const std::string install = "cd " + m_root.GetPath("") +
                                    " && sed 's|\"[^\"]*/[$]{CMAKE_INSTALL_MANIFEST}\"|/dev/null|' '" BUILD_FOLDER
                                    "/cmake_install.cmake' >script"
                                    " && DESTDIR=$PWD " CMAKE " -DCMAKE_INSTALL_PREFIX=/usr/local -P script >/dev/null";
        EXPECT_EQ(0, system(install.c_str()));
        if (!enterOwnNamespace())
            SkipTest();
        if (testing::Test::HasFailure())
            throw std::runtime_error("not installed");
        for (const char* folder : kFolders)
            EXPECT_EQ(0, mount(m_root.GetPath(folder).c_str(), folder, nullptr, MS_BIND, nullptr));
    }
    ~CInstallation()
    {
        for (const char* folder : kFolders)
            umount2(folder, MNT_DETACH);
    }

private:
    /// Ends the test, also from a constructor, and without a failure.
    [[noreturn]] static void SkipTest()
    {
        const char* reason = "no mounts are allowed here";
        [&] { GTEST_SKIP() << reason; }();
        throw testing::AssertionException({testing::TestPartResult::kSkip, __FILE__, __LINE__, reason});
    }

    static constexpr const char* kFolders[] = {"/usr/local/lib", "/usr/local/etc"};
    CTemporaryFolder m_root;
};
