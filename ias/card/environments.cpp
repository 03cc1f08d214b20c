/*
 * Reads the card's security environments by number, keeps them, and searches them for given
 * authentications. Both public searches go through the private find(), which takes numbers 1 to 13
 * in turn, gets each from read() and hands its decoded templates to a test. read() asks the card
 * only for numbers that it doesn't know yet.
 */
#include "ias/card/environments.h"

#include <algorithm>

namespace {

constexpr uint8_t kLastEnvironment = 13;

bool contains(const s_ias_authentications& all, const s_ias_authentication& wanted)
{
    return std::find(all.begin(), all.end(), wanted) != all.end();
}

} // namespace

s_ias_authentications get_authentications(const c_ias_applet_env& environment)
{
    s_ias_authentications all;
    const uint8_t* templates = nullptr;
    uint64_t length = 0;
    environment.get_bytes(kEnvTemplates, &templates, &length);
    CBerElement element;
    for (; ReadBerElement(templates, length, &element); templates += element.size, length -= element.size) {
        s_ias_authentication authentication{};
        c_ias_crt_at at;
        if (at.decode(element.octets, element.size)) {
            at.get_byte(kCrtAlgorithm, &authentication.algorithm);
            at.get_byte(kCrtKeyReference, &authentication.reference);
            at.get_byte(kCrtUsage, &authentication.usage);
        }
        // One that can't be decoded goes in as zeros. With a PIN, a key and such a template the
        // size is 3, so find_pair() passes the environment over.
        all.push_back(authentication); // templates of other kinds count too
    }
    return all;
}

const c_ias_applet_env& c_ias_environments::find(const s_ias_authentication& wanted)
{
    return find([&](const s_ias_authentications& all) { return contains(all, wanted); });
}

const c_ias_applet_env& c_ias_environments::find_pair(const s_ias_authentication& first,
                                                      const s_ias_authentication& second)
{
    return find([&](const s_ias_authentications& all) {
        return all.size() == 2 && contains(all, first) && contains(all, second);
    });
}

const c_ias_applet_env& c_ias_environments::find(const std::function<bool(const s_ias_authentications&)>& matches)
{
    for (uint8_t number = 1; number <= kLastEnvironment; ++number) {
        const c_ias_applet_env* environment = read(number);
        if (environment != nullptr && matches(get_authentications(*environment)))
            return *environment;
    }
    throw c_ias_exception(kErrorNotFound);
}

const c_ias_applet_env* c_ias_environments::read(uint8_t number)
{
    auto known = m_known.find(number);
    if (known == m_known.end()) {
        c_ias_applet_env environment;
        environment.set_byte(kObjectReference, number);
        const bool exists = m_applet.get_data(environment);
        // Only kNteNotFound means that the card lacks it. Another error throws before anything is
        // remembered, so a later call asks again.
        require_ias(exists || m_applet.get_last_error() == kNteNotFound, m_applet);
        environment.set_byte(kObjectReference, number); // access rules are made from it, and 0 would mean "always"
        // An entry left empty stands for a missing environment. A std::map doesn't move its
        // elements, so pointers handed out earlier stay good when more are added.
        known = m_known.try_emplace(number).first;
        if (exists)
            known->second.emplace(environment);
    }
    return known->second ? &*known->second : nullptr;
}
