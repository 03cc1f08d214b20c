#include "proxy/proxy_config.h"

#include "tests/common/temporary_folder.h"

#include <gtest/gtest.h>

TEST(ProxyConfig, TellsThePathsOfModules)
{
    CTemporaryFolder folder;
    setenv("CARDS", "/opt/cards", 1);
    const std::string longest(519, 'x');
    const struct
    {
        const char* what;
        std::string value;
        std::string path;
    } rows[] = {
        {"a path", "/opt/card.so", "/opt/card.so"},
        {"a name alone", "card.so", "/home/proxy/card.so"},
        {"a variable", "$CARDS/card.so", "/opt/cards/card.so"},
        {"a quoted blank", "'/opt/my cards/card.so'", "/opt/my cards/card.so"},
        {"two words", "/opt/my cards/card.so", "/opt/my cards/card.so"},
        {"the longest", "'/" + longest.substr(1) + "'", "/" + longest.substr(1)},
        {"too long", "'/" + longest + "'", "'/" + longest + "'"},
        {"a command", "/$(touch " + folder.GetPath("ran") + ")", "/$(touch " + folder.GetPath("ran") + ")"},
    };
    std::string config;
    for (size_t i = 0; i < std::size(rows); ++i)
        config += "Module" + std::to_string(i + 3) + "=" + rows[i].value + "\n";
    CConfigurator file(folder.Write("proxy.cfg", config).c_str());

    const proxy_location location{"/home/proxy", "proxy"};
    EXPECT_EQ(std::nullopt, GetModulePath(file, 1, location));
    for (size_t i = 0; i < std::size(rows); ++i)
        EXPECT_EQ(rows[i].path, GetModulePath(file, static_cast<int>(i) + 3, location)) << rows[i].what;
    EXPECT_FALSE(std::filesystem::exists(folder.GetPath("ran")));
}
