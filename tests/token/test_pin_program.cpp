/// Which PIN program a token starts, and the check of its signature.
#include "common/bytes/blob.h"
#include "deployment_keys.h"
#include "tests/common/temporary_folder.h"
#include "tests/pkcs11/recording_log.h"
#include "token/pins/pin_program.h"
#include "token/pins/pin_settings.h"

#include <functional>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace fs = std::filesystem;

// No setting gives an empty string, Default is answered in lower case, and remote leads to a
// program beside the module and named after it. Other text comes back as it stands. REMOTE is such
// text, so the comparison does not ignore case altogether.
TEST(PinProgram, IsChosenByTheSetting)
{
    // For remote the module's name loses its lib prefix and its library extensions, here as many
    // as three: /lib/libcard.so.dll.dylib gives /lib/card, and the folder keeps its own lib. In
    // C:libcard.dll the colon ends the folder.
    const struct
    {
        const char* setting;
        const char* module;
        const char* program;
    } rows[] = {
        {nullptr, "/usr/lib/libtalvokcm11.so", ""},
        {"Default", "/usr/lib/libtalvokcm11.so", "default"},
        {"remote", "/usr/lib/libtalvokcm11.so", "/usr/lib/talvokcm11"},
        {"Remote", "/lib/libcard.so.dll.dylib", "/lib/card"},
        {"remote", "C:libcard.dll", "C:card"},
        {"REMOTE", "/usr/lib/libtalvokcm11.so", "REMOTE"},
        {"/opt/lib.so", "/usr/lib/libtalvokcm11.so", "/opt/lib.so"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.program, SelectPinProgram(row.setting, row.module, GetFolderOf(row.module)));
}

TEST(PinProgram, HasAStemWithoutItsExtension)
{
    // The dot in the folder a.b starts no extension. pin.x.y.x becomes pin.y, because its last
    // extension .x also goes from the middle of the name. In pin.v 2 the text after the dot holds
    // a space and stays.
    const std::pair<const char*, const char*> rows[] = {
        {"/opt/a.b/pin", "pin"}, {"/opt/pin.1.exe", "pin.1"}, {"pin.x.y.x", "pin.y"},
        {"pin.v 2", "pin.v 2"},  {"a\\pin.exe", "pin"},
    };
    for (const auto& [path, stem] : rows)
        EXPECT_EQ(stem, GetProgramStem(path));
}

TEST(PinProgram, StartsOnlyWithASignatureOverItsStemAndItsBytes)
{
    const CTemporaryFolder folder;
    // Holds the signed inputs too: sign writes sigs/pin, and the signature is sigs/pin.sig, so
    // neither overwrites the other.
    fs::create_directory(folder.GetPath("sigs"));
    const std::string program = folder.GetPath("pin.bin"), beside = folder.GetPath("pin.sig"),
                      inFolder = folder.GetPath("sigs/pin.sig");
    // The script signs a file's name and then its contents.
    const auto sign = [&](const std::string& name, const std::string& contents, const std::string& signature) {
        // A failed ASSERT_EQ leaves only this lambda, and the row still goes on to its check.
        ASSERT_EQ(0, system((SIGN_MODULE " " + folder.Write("sigs/" + name, contents) + " " + signature).c_str()));
    };
    const auto signBeside = [&] { sign("pin", "the program", beside); };
    // The row over the bytes alone signs a file t that holds "he program". Together they make "the
    // program", so the signature fits the contents but leaves out the stem pin.
    const struct
    {
        const char* what;
        std::function<void()> prepare;
        const char* complaint; // the last one; null for a program that may start
    } rows[] = {
        {"signature beside it", signBeside, nullptr},
        {"signature in the folder", [&] { sign("pin", "the program", inFolder); }, nullptr},
        {"an old one in the folder, a good one beside it", [&] { sign("pin", "old", inFolder), signBeside(); },
         nullptr},
        {"no signature", [] {}, "Signature data read operation failed!"},
        {"over the bytes alone", [&] { sign("t", "he program", beside); }, "Bad module signature!"},
        {"over the whole file name", [&] { sign("pin.bin", "the program", beside); }, "Bad module signature!"},
        {"one changed byte", [&] { signBeside(), folder.Write("pin.bin", "the pr0gram"); }, "Bad module signature!"},
        {"not executable", [&] { signBeside(), fs::permissions(program, fs::perms::owner_read); },
         "Provider module does not have execute permissions!"},
        {"not there", [&] { signBeside(), fs::remove(program); }, "Provider module does not exist!"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // The row before may have left signatures or a read-only program, which an ordinary user
        // could not write over. Removing a file that is not there is no error for fs::remove.
        for (const std::string& file : {program, beside, inFolder})
            fs::remove(file);
        fs::permissions(folder.Write("pin.bin", "the program"), fs::perms::owner_all);
        row.prepare();

        // Starts after the preparation, so the last line comes from the check.
        const CRecordingLog log;
        EXPECT_EQ(row.complaint == nullptr, CheckPinProgram(program, beside, folder.GetPath("sigs/").c_str()));
        if (row.complaint != nullptr) {
            EXPECT_THAT(log.GetText(), testing::EndsWith(row.complaint + std::string("\n")));
        }
    }
}

TEST(PinProgram, GetsNoRightsThatItsUserHasnt)
{
    const CTemporaryFolder folder;
    struct statvfs fileSystem = {};
    statvfs(folder.GetPath("").c_str(), &fileSystem);
    // Only root can make a program that belongs to root, and a nosuid mount ignores the
    // set-user-id bit, so the second row would run without raised rights.
    if (geteuid() != 0 || (fileSystem.f_flag & ST_NOSUID) != 0)
        GTEST_SKIP() << "no set-user-id program of root can be made here";

    // A user can read and execute all of these.
    const std::string pinProgram = folder.Write("pin", "the program"), program = folder.GetPath("program");
    // The mode is changed on a copy, which belongs to root because root makes it.
    fs::copy_file(RAISED_PROGRAM, program);
    // The folder needs 0755 as well, or user 65534 could not reach the files. With 04755 the
    // program runs with root as its effective user, whoever starts it.
    for (const std::string& path : {folder.GetPath(""), pinProgram, program})
        ASSERT_EQ(0, chmod(path.c_str(), path == program ? 04755 : 0755));
    ASSERT_EQ(0, system((SIGN_MODULE " " + pinProgram + " " + pinProgram + ".sig").c_str()));
    ASSERT_EQ(0, chmod((pinProgram + ".sig").c_str(), 0644));

    const std::string asUser = "setpriv --reuid=65534 --regid=65534 --clear-groups ";
    const struct
    {
        const char* who;
        std::string command;
        bool mayStart;
    } rows[] = {
        {"a program of root's", program + " owner ", true},
        {"a set-user-id program that has become root", asUser + program + " owner ", false},
        {"one that has become its user again", asUser + program + " user ", true},
    };
    // The exit status carries the verdict. The files are open to everybody, so a refusal in the
    // second row is not due to file permissions.
    for (const auto& row : rows)
        EXPECT_EQ(row.mayStart, system((row.command + pinProgram).c_str()) == 0) << row.who;
}

TEST(PinProgram, TellsAnUnreadableKeyFromABrokenOne)
{
    std::vector<uint8_t> key(std::begin(deployment::kModuleKey), std::end(deployment::kModuleKey));
    const auto judge = [&] { return JudgeFileSignature(key.data(), key.size(), "pin", CBlob("bytes"), CBlob("none")); };
    EXPECT_EQ(EFileSignature::Bad, judge());
    key.back() = 0; // an even exponent
    EXPECT_EQ(EFileSignature::BrokenKey, judge());
    // One byte short, the key no longer parses, which is told apart from a key that parses but
    // cannot be used.
    key.pop_back();
    EXPECT_EQ(EFileSignature::UnreadableKey, judge());
}

TEST(PinPadLanguage, IsCzechUnlessTheReaderCanSpeakTheDialogs)
{
    // The numbers are Windows language identifiers. Upper case is accepted, as EN shows, while fr
    // and a null language fall back to 0x0405, the id of Czech.
    const std::pair<const char*, uint16_t> rows[] = {
        {"EN", 0x0409}, {"sk", 0x041B}, {"de", 0x0407},    {"pl", 0x0415},
        {"cs", 0x0405}, {"fr", 0x0405}, {nullptr, 0x0405},
    };
    for (const auto& [language, id] : rows)
        EXPECT_EQ(id, GetPinPadLanguage(language));
}
