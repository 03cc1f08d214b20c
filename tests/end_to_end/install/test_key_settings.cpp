/// What configuring and installing make of the keys that a build is given.
#include "tests/common/temporary_folder.h"
#include "tests/support/read_command.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {

/// A project that compiles nothing: it has the product's keys and steps of installing, and one file to sign.
class KeySettings : public testing::Test
{
protected:
    KeySettings()
    {
        m_folder.Write("CMakeLists.txt", R"(
            cmake_minimum_required(VERSION 3.25)
            project(keys NONE)
            set(PROJECT_SOURCE_DIR [[)" SOURCE_FOLDER R"(]])
            set(CMAKE_STRIP true)
            set(CMAKE_INSTALL_LIBDIR lib)
            set(CMAKE_INSTALL_SYSCONFDIR etc)
            include(${PROJECT_SOURCE_DIR}/cmake/deployment_keys.cmake)
            include(${PROJECT_SOURCE_DIR}/cmake/install.cmake)
            talvo_install_step(talvo_put_binary FILE ${CMAKE_CURRENT_SOURCE_DIR}/card card.so SIGNED)
            talvo_install_settings(talvoproxy.x64.cfg)
            add_subdirectory(${PROJECT_SOURCE_DIR}/packaging packaging))");
        m_folder.Write("card", "a card module");
        Run("openssl genrsa -out own.pem 2048 && openssl pkey -in own.pem -pubout -outform DER -out own.der");
    }

    /// All that the command prints, on one line. The word FAILED follows when it fails.
    std::string Run(const std::string& command) const
    {
        return ReadCommand("cd " + m_folder.GetPath("") + "; { (" + command +
                           ") 2>&1 || echo FAILED; } | tr -s ' \n' ' '");
    }
    std::string Configure(const std::string& settings) const
    {
        return Run("rm -rf build root; " CMAKE " -G Ninja -B build " + settings);
    }
    std::string Install() const { return Run("DESTDIR=$PWD/root " CMAKE " --install build"); }
    bool IsSignedWithOwnKey() const
    {
        return Run("{ printf card.so; cat root/usr/local/lib/card.so; } | "
                   "openssl dgst -sha256 -keyform DER -verify own.der -signature " +
                   std::string(kSignature)) == "Verified OK ";
    }

    static constexpr const char* kSignature = "root/usr/local/etc/vandor/sigs/x64/card.so.sig";
    CTemporaryFolder m_folder;
};

} // namespace

TEST_F(KeySettings, AreTakenInWholeGroups)
{
    const std::string mask = " -DTALVO_EID_KEY_MASK=" + std::string(32, '1');
    const std::string eid = mask + " -DTALVO_EID_KEY_MATERIAL=" + std::string(70, '2') +
                            " -DTALVO_EID_ISSUER_MODULUS=" + std::string(256, '3');
    const std::string signing = " -DTALVO_SIGNING_KEY=$PWD/own.pem";
    const struct
    {
        std::string settings;
        bool isRefused;
        const char* message;
    } rows[] = {
        {"", false, "built in for: IAS cards, eiD cards (the older module), signing modules and PIN programs."},
        {signing, false, "built in for: IAS cards, eiD cards (the older module)."},
        {signing + eid, false, "built in for: IAS cards."},
        {signing + " -DTALVO_MODULE_KEY=$PWD/own.der", false, "Generating done"},
        {signing + mask, true, "left out: TALVO_EID_KEY_MATERIAL, TALVO_EID_ISSUER_MODULUS"},
        {eid, true, "everybody could sign"},
        {"-DTALVO_TERMINAL_KEY=$PWD/own.pem", true, "both in DER"},
        {"-DTALVO_TERMINAL_KEY=308187020100", true, "both in DER"}, // PKCS#8
        {"-DTALVO_TERMINAL_CERTIFICATE=$PWD/own.pem", true, "both in DER"},
        {"-DTALVO_TERMINAL_CERTIFICATE=7f2100", true, "left out: TALVO_CARD_ENCRYPTION_KEY"},
        {"-DTALVO_SIGNING_KEY=$PWD/own.der", true, "not the file of a private RSA key"},
        {"-DTALVO_SIGNING_KEY='" SOURCE_FOLDER "/tests/support/signing_key.pem' -DTALVO_MODULE_KEY=$PWD/own.der", true,
         "does not belong"},
    };
    for (const auto& row : rows) {
        const std::string output = Configure(row.settings);
        EXPECT_THAT(output, HasSubstr(row.message));
        EXPECT_EQ(row.isRefused, output.find("FAILED") != output.npos) << output;
    }
}

TEST_F(KeySettings, LetInstallingSignWithThePrivateKey)
{
    Configure("-DTALVO_SIGNING_KEY=$PWD/own.pem");
    EXPECT_THAT(Install(), HasSubstr("Public test keys"));
    EXPECT_TRUE(IsSignedWithOwnKey());

    const char* settings = "root/usr/local/etc/vandor/talvoproxy.x64.cfg";
    m_folder.Write(settings, "Module1=mine.so");
    EXPECT_THAT(Install(), Not(HasSubstr("FAILED")));
    EXPECT_EQ("Module1=mine.so", m_folder.Read(settings));

    // A link may lead to a place that is out of reach now.
    Run("ln -sf /net/office.cfg " + std::string(settings));
    Install();
    EXPECT_EQ("/net/office.cfg ", Run("readlink " + std::string(settings)));
}

TEST_F(KeySettings, PutNoFileInPlaceBeforeItIsSigned)
{
    Configure("-DTALVO_SIGNING_KEY=$PWD/own.pem");
    Install();
    m_folder.Write("card", "the next card module");
    m_folder.Write("own.pem", "no key any more");
    EXPECT_THAT(Install(), HasSubstr("FAILED"));
    EXPECT_TRUE(IsSignedWithOwnKey());
    EXPECT_EQ("card.so ", Run("ls root/usr/local/lib"));
}

TEST_F(KeySettings, LeaveCommandsThatTakeOnlyTheFittingKey)
{
    Configure("-DTALVO_MODULE_KEY=$PWD/own.der");
    const std::string output = Install();
    const size_t start = output.find("'" SOURCE_FOLDER "/scripts/sign-module.sh'");
    ASSERT_NE(output.npos, start) << output;
    const std::string commands = output.substr(start);

    EXPECT_THAT(Run("KEY='" SOURCE_FOLDER "/tests/support/signing_key.pem'; " + commands),
                HasSubstr("be refused. FAILED"));
    EXPECT_EQ("", m_folder.Read(kSignature));
    EXPECT_EQ("", Run("KEY=own.pem; " + commands));
    EXPECT_TRUE(IsSignedWithOwnKey());
}

TEST_F(KeySettings, UninstallingByTheListLeavesOnlyTheSettings)
{
    Configure("");
    Install();
    EXPECT_EQ("", Run("sed \"s|^|$PWD/root|\" build/install_manifest.txt | xargs -d '\\n' rm"));
    EXPECT_EQ("root/usr/local/etc/vandor/talvoproxy.x64.cfg ", Run("find root -type f"));
}

TEST_F(KeySettings, MakeAPackageOnlyWithSignatures)
{
    const std::string makePackage = CMAKE " --build build --target package";
    Configure("-DTALVO_SIGNING_KEY=$PWD/own.pem");
    EXPECT_THAT(Run(makePackage), Not(HasSubstr("FAILED")));
    Run("dpkg-deb -x build/talvo_*.deb root && rm build/talvo_*.deb");
    EXPECT_TRUE(IsSignedWithOwnKey());

    Run(CMAKE " -DTALVO_SIGNING_KEY= -DTALVO_MODULE_KEY=$PWD/own.der build");
    EXPECT_THAT(Run(makePackage), HasSubstr("-DTALVO_SIGNING_KEY=FILE"));
    EXPECT_EQ("", Run("find build -name '*.deb'"));
}

TEST_F(KeySettings, ComeWithWholeSampleSettingsAfterTheDiskWasFull)
{
    Configure("");
    // The settings don't fit into a block of 512 bytes, and all that comes before them does.
    EXPECT_THAT(Run("trap '' XFSZ; ulimit -f 1; DESTDIR=$PWD/root " CMAKE " --install build"), HasSubstr("FAILED"));
    Install();
    EXPECT_EQ("", Run("cmp '" SOURCE_FOLDER "/packaging/config/talvoproxy.x64.cfg' root/usr/local/etc/vandor/*.cfg"));
}
