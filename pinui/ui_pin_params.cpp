#include "pinui/ui_pin_params.h"

#include "pinui/generation.h"

namespace {

constexpr ui_pin_param kParams[] = {
#define UI_PIN_PARAM(id, name, type) {id, #name, ATTR_TYPE_##type},
#include "pinui/ui_pin_params.def"
#undef UI_PIN_PARAM
};

} // namespace

const ui_pin_param* FindUIPinParam(uint64_t id)
{
    for (const ui_pin_param& param : kParams)
        if (param.id == id && id <= kPinuiGeneration.lastParam)
            return &param;
    return nullptr;
}
