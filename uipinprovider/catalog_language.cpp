#include "uipinprovider/catalog_language.h"

#include <strings.h>

namespace {

struct catalog
{
    const char* requested;
    const char* system;
    const char* name;
};

constexpr catalog kCatalogs[] = {
    {"cs", "cs_CZ", "cs"}, {"cz", "cs_CZ", "cs"}, {"sk", "sk_SK", "sk"}, {"de", "de_DE", "de"}, {"pl", "pl_PL", "pl"},
};

const char* FindCatalog(const char* language, const char* catalog::*column)
{
    for (const catalog& row : kCatalogs)
        if (strcasecmp(row.*column, language) == 0)
            return row.name;
    return "en_GB";
}

} // namespace

const char* GetRequestedCatalog(const char* language) { return FindCatalog(language, &catalog::requested); }

const char* GetSystemCatalog(const char* canonicalName) { return FindCatalog(canonicalName, &catalog::system); }
