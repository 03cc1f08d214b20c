#include "pkcs11/api/function_list.h"

namespace {

const CK_FUNCTION_LIST kFunctionList = {
    {2, 20},
#define P11_FUNCTION(name, group) name,
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION
};

} // namespace

// Callers get a pointer that they could write through; the list itself is read-only.
CK_FUNCTION_LIST_PTR GetFunctionList() { return const_cast<CK_FUNCTION_LIST_PTR>(&kFunctionList); }
