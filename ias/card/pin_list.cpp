/*
 * Files a copy of each PIN object under the one-byte reference that the object itself carries.
 */
#include "ias/card/pin_list.h"

const c_ias_applet_pin* c_ias_pin_list::find(uint8_t reference) const
{
    const auto known = m_pins.find(reference);
    return known != m_pins.end() ? &known->second : nullptr;
}

bool c_ias_pin_list::add(const c_ias_applet_pin& pin)
{
    uint8_t reference = 0;
    return pin.get_byte(kObjectReference, &reference) && m_pins.try_emplace(reference, pin).second;
}

bool c_ias_pin_list::replace(const c_ias_applet_pin& pin)
{
    uint8_t reference = 0;
    // A new reference first gets an empty PIN, so copy_from serves both cases.
    return pin.get_byte(kObjectReference, &reference) && m_pins.try_emplace(reference).first->second.copy_from(pin);
}
