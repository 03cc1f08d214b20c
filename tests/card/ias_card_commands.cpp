/// What the IAS card does with a command, in plain form.
#include "tests/card/card_tlv.h"
#include "tests/card/ias_card.h"

namespace {

const Bytes kOtherApplet{0xF0, 0x53, 0x49, 0x4D, 0x02};

constexpr IasFiles::Id kKeyOrigin{kMasterFile, 0x0132};

// Anything but a value of exactly one byte is refused with 6A80, so callers can use the result as
// a reference without another length check.
uint8_t referenceIn(const Bytes& object, const char* path)
{
    const Bytes reference = valueAt(object, path);
    demand(reference.size() == 1, 0x6A80);
    return reference[0];
}

/// The tag of a key, PIN or environment object; 0 for anything else.
uint16_t tagOf(const Bytes& object)
{
    // The first two bytes, high one first: an object that starts FF 22 gives 0xFF22. The 0 for
    // shorter data matches no case in getObject or putObject, so both refuse it with 6A80.
    return object.size() < 2 ? 0 : static_cast<uint16_t>(object[0] << 8 | object[1]);
}

} // namespace

Bytes IasCard::applicationId() const
{
    // The eighth of the ten bytes is the edition, so a card answers only to the name of its own
    // edition; selectByName compares the whole name.
    return {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, static_cast<uint8_t>(m_profile.edition), 0x02, 0x00};
}

// Called by collect once a chain is complete, with the data of its links joined. Only the
// instruction decides here; P1 and P2 are left to the branches. A CardRefusal thrown below becomes
// the status of the answer in runProtected or in answer.
CardAnswer IasCard::run(const CardCommand& command)
{
    switch (command.ins) {
    case 0x20:
        return m_pins.verify(command);
    case 0x22:
        return m_keys.manageEnvironment(command);
    case 0x24:
        return m_pins.change(command);
    case 0x2A:
        return performSecurityOperation(command);
    case 0x2C:
        return m_pins.unblock(command);
    case 0x47:
        return generateKey(command);
    case 0x82:
        return m_authentication.authenticate(command);
    case 0x84:
        return m_authentication.getChallenge(command);
    case 0x86:
        return m_authentication.agreeOnKeys(command);
    case 0xA4:
        return command.p1 == 0x04 ? selectByName(command) : m_files.select(command);
    case 0xB0:
    case 0xB1:
        return m_files.read(command);
    case 0xCA:
        return getData(command);
    case 0xCB:
        return getObject(command);
    case 0xD6:
    case 0xD7:
        return m_files.update(command);
    case 0xDB:
        return putObject(command);
    case 0xE0:
        return m_files.create(command);
    case 0xE4:
        return m_files.erase(command);
    default:
        throw CardRefusal(0x6D00);
    }
}

CardAnswer IasCard::selectByName(const CardCommand& command)
{
    // Leaving for the other applet costs everything that was reached in this one: session,
    // selected file, verified PINs and the administrator's rights.
    if (command.data == kOtherApplet) {
        forgetAll();
        m_applet = Applet::Other;
        increment(m_selections);
        return {};
    }
    // Another name can still be that of a directory, which m_files looks up, but only while the
    // applet is selected; before that it is unknown, 6A82.
    if (command.data != applicationId()) {
        demand(m_applet == Applet::Ours, 0x6A82);
        return m_files.select(command);
    }

    // P2 is kept from the command, so m_files.select still decides whether parameters are
    // returned. It must run first: a P2 that it refuses then leaves the applet and the verified
    // PINs as they were.
    CardCommand selectMaster = command; // the file that is selected with the applet
    selectMaster.p1 = 0x00;
    selectMaster.data = twoBytes(kMasterFile);
    const CardAnswer answer = m_files.select(selectMaster);
    // The profile decides whether verified PINs outlive a new selection. Files, chain, templates
    // and session are reset by forgetSelection in either case.
    if (m_profile.selectClearsPins)
        forgetAll();
    forgetSelection();
    m_applet = Applet::Ours;
    increment(m_selections);
    return answer;
}

CardAnswer IasCard::getData(const CardCommand& command)
{
    switch (command.p1p2()) {
    case 0x7F21:
        return m_authentication.certificate();
    case 0x7F30:
        return element("7F30", element("C0", bytesOf("SimCard")) + element("C1", bytesOf(m_profile.appletVersion)));
    case 0x9F7F: {
        // Maker, type, operating system with its date and level, then the serial number.
        Bytes lifeCycle = Bytes{0x00, 0x01, 0x00, 0x02, 0x00, 0x03, 0x70, 0x90, 0x04, 0x00} + m_profile.serial;
        // The serial number starts at offset 10. Zeros fill the value up to 42 bytes, and a serial
        // number of more than 32 bytes would be cut.
        lifeCycle.resize(42);
        return element("9F7F", lifeCycle);
    }
    case 0xDF35:
        return element("DF35", twoBytes(m_files.freeBytes()));
    case 0xDF36: // the PIN that a session PIN can stand in for
        return element("DF36", {0x81});
    case 0xDF37:
        return element("DF37", {m_pins.policyError()});
    case 0xDF38:
        // Two bytes of resets, two of selections, then the ten of the name: 14 in all.
        return element("DF38", m_resets + m_selections + applicationId());
    default:
        throw CardRefusal(0x6A88);
    }
}

CardAnswer IasCard::getObject(const CardCommand& command)
{
    demand(command.p1p2() == 0x00FF, 0x6A86);
    switch (tagOf(command.data)) {
    case 0xFF21:
        return m_pins.object(referenceIn(command.data, "FF21/83"));
    case 0xFF22: {
        const uint8_t number = referenceIn(command.data, "FF22/83");
        const Bytes templates = m_access.templates(number);
        // An environment without templates counts as missing, so the host gets 6A88 and not an
        // object with a bare reference.
        demand(!templates.empty(), 0x6A88);
        return element("FF22", element("83", {number}) + templates);
    }
    case 0xFF23:
    case 0xFF24:
        // Key sets and the administrator's key can be written by putObject, but their values never
        // leave through this command.
        throw CardRefusal(0x6982);
    case 0xFF25:
    case 0xFF26:
        return m_keys.read(command.data);
    default:
        throw CardRefusal(0x6A80);
    }
}

// PINs and environments, FF21 and FF22, can be read by getObject but have no case here, so writing
// them ends in 6A80.
CardAnswer IasCard::putObject(const CardCommand& command)
{
    demand(command.p1p2() == 0x00FF, 0x6A86);
    switch (tagOf(command.data)) {
    case 0xFF23:
        m_authentication.writeKeySet(command.data);
        return {};
    case 0xFF24:
        m_authentication.writeAdministratorKey(command.data);
        return {};
    case 0xFF25:
    case 0xFF26:
        m_keys.write(command.data);
        return {};
    default:
        throw CardRefusal(0x6A80);
    }
}

CardAnswer IasCard::generateKey(const CardCommand& command)
{
    demand(command.p1p2() == 0, 0x6A86);
    const uint8_t reference = m_keys.generate(command.data);

    // For a terminal with a certificate, the card vouches that the key was born here.
    Bytes origin(66);
    // The signature covers the hash of serial number, reference and public value, which ties the
    // key to this card and this slot. In the file 01 and the reference precede it. With any other
    // key set the 66 zeros stay and wipe the origin of an earlier key.
    if (m_access.sessionKeySet == 0) {
        const Bytes hash = sha256(m_profile.serial + Bytes{reference} + m_keys.get(reference).publicValue());
        origin = Bytes{0x01, reference} + ecdsaSign(test_keys::kCurve, test_keys::card(), hash);
    }
    // The host may only read this file, so the card writes past the rules. An origin that isn't
    // exactly 66 bytes long would be dropped silently, which leaves 64 for the signature.
    m_files.overwrite(kKeyOrigin, origin);
    return {};
}

CardAnswer IasCard::performSecurityOperation(const CardCommand& command)
{
    switch (command.p1p2()) {
    case 0x00BE:
        return m_authentication.verifyTerminal(command);
    case 0x8086:
        return spoilResult(m_keys.decipher(command).data);
    case 0x90A0:
        return m_keys.setHash(command);
    case 0x9E9A:
        return spoilResult(m_keys.sign(command).data);
    default:
        throw CardRefusal(0x6A86);
    }
}
