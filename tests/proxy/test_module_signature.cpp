#include "proxy/module_signature.h"

#include "tests/common/temporary_folder.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace {

std::string Sign(const std::string& name, const std::string& contents)
{
    CTemporaryFolder folder;
    EXPECT_EQ(0, system((SIGN_MODULE " " + folder.Write(name, contents)).c_str()));
    return folder.Read(name + ".sig");
}

int Count(const std::string& text, const std::string& part)
{
    int count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; ++at)
        ++count;
    return count;
}

} // namespace

TEST(ModuleSignature, IsLookedForInThreePlaces)
{
    CTemporaryFolder files;
    mkdir(files.GetPath("sigs").c_str(), 0700);
    files.Write("card.so", "some code");
    const std::string good = Sign("card.so", "some code");
    const std::string otherName = Sign("renamed.so", "some code");
    const std::string otherCode = Sign("card.so", "some Code");
    const struct
    {
        const char* what;
        std::string inFolder;
        std::string beside;
        std::string psig;
        CK_RV expected;
        int candidates;
        const char* error;
    } rows[] = {
        {"in the folder", good, "", "", CKR_OK, 1, ""},
        {"beside the module", "", good, "", CKR_OK, 2, "Signature data read operation failed!\n"},
        {"beside it, as .psig", "", "", good, CKR_OK, 4, "Signature data read operation failed!\n"},
        {"a wrong one before the right one", otherCode, good, "", CKR_OK, 2, ""},
        {"none", "", "", "", CKR_DATA_INVALID, 4, "Signature data read operation failed!\n"},
        {"too short", "", good.substr(1), "", CKR_DATA_INVALID, 4, "Signature data invalid!\n"},
        {"too long", good + "x", "", "", CKR_DATA_INVALID, 4, "Signature data invalid!\n"},
        {"of another name", "", otherName, "", CKR_SIGNATURE_INVALID, 4, ""},
        {"of other code", otherCode, "", "", CKR_SIGNATURE_INVALID, 4, "Signature data read operation failed!\n"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const struct
        {
            const char* name;
            const std::string& signature;
        } signatures[] = {{"sigs/card.so.sig", row.inFolder}, {"card.so.sig", row.beside}, {"card.so.psig", row.psig}};
        for (const auto& file : signatures) {
            remove(files.GetPath(file.name).c_str());
            if (!file.signature.empty())
                files.Write(file.name, file.signature);
        }
        CRecordingLog log;
        EXPECT_EQ(row.expected,
                  VerifyModuleSignature(files.GetPath("card.so").c_str(), files.GetPath("sigs/").c_str()));
        EXPECT_EQ(row.candidates, Count(log.GetText(), "Module signature file : " + files.GetPath("")));
        EXPECT_NE(std::string::npos, log.GetText().find(row.error));
    }
}

TEST(ModuleSignature, IsOfTheFileThatTheLoaderOpens)
{
    CTemporaryFolder files;
    mkdir(files.GetPath("$LIB").c_str(), 0700);
    files.Write("$LIB/card.so.sig", Sign("card.so", "some code"));
    EXPECT_EQ(CKR_DATA_INVALID, VerifyModuleSignature(files.Write("$LIB/card.so", "some code").c_str()));
}

TEST(ModuleSignature, NeedsAReadableModule)
{
    CTemporaryFolder files;
    files.Write("gone.so.sig", std::string(256, 'x'));
    CRecordingLog log;
    EXPECT_EQ(CKR_DATA_INVALID, VerifyModuleSignature(files.GetPath("gone.so").c_str()));
    EXPECT_NE(std::string::npos, log.GetText().find("Module data read operafion failed!\n"));
    EXPECT_EQ(CKR_DATA_INVALID, VerifyModuleSignature(nullptr));
}
