/// The PIN objects that have been read from the card.
#pragma once

#include "ias/records/applet_object.h"

#include <map>

/// Copies of PIN objects, by their reference. What is returned is good until the PIN is replaced.
class c_ias_pin_list
{
public:
    /// Null when there is none.
    const c_ias_applet_pin* find(uint8_t reference) const;
    /// Refused when there is a PIN with this reference, or when it has none.
    bool add(const c_ias_applet_pin& pin);
    /// Also adds one that is new.
    bool replace(const c_ias_applet_pin& pin);

private:
    std::map<uint8_t, c_ias_applet_pin> m_pins;
};
