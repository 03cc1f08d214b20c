#include "pinui/comm_protocol.h"

#include "common/bytes/hex_text.h"
#include "pinui/ui_pin_params.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <limits>

namespace {

constexpr uint32_t kProcess = 4711;

/// The whole frame as hex text.
std::string ToFrame(const TLV& body)
{
    CCommDataBlob frame;
    CCommProtocol::PutFrame(body, frame);
    uint64_t size;
    const uint8_t* data = frame.GetData(&size);
    return ToHexText(data, size);
}

std::string WithoutBlanks(std::string text)
{
    text.erase(std::remove(text.begin(), text.end(), ' '), text.end());
    return text;
}

} // namespace

TEST(CommProtocol, BuildsTheFramesThatBothEndsKnow)
{
    TLV body;
    EXPECT_TRUE(CCommProtocol::BuildRequest(COMM_CMD_SHOW, 2, kProcess, nullptr, body));
    EXPECT_EQ(
        WithoutBlanks("00000024 00000001 00000004 00001002 00000002 00000004 00000002 00000003 00000004 00001267"),
        ToFrame(body));

    CAttributeStore event;
    event.SetULong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 2);
    EXPECT_TRUE(CCommProtocol::BuildRequest(COMM_CMD_NOTIFY, 3, kProcess, &event, body));
    EXPECT_EQ(WithoutBlanks("00000058 00000001 00000004 00001004 00000002 00000004 00000003 00000003 00000004 00001267 "
                            "00000005 0000002C 00000006 00000024 00000007 00000004 10000023 00000008 00000004 00000002 "
                            "00000009 00000004 00000002"),
              ToFrame(body));

    CAttributeStore result;
    result.SetULong(UI_PIN_PP_SHOW_RESULT, UI_PIN_PP_RESULT_OK);
    EXPECT_TRUE(CCommProtocol::BuildResponse(COMM_CMD_SHOW | COMM_CMD_RESPONSE_FLAG, 2, kProcess, COMM_STATUS_OK,
                                             &result, body));
    EXPECT_EQ(WithoutBlanks("00000064 00000001 00000004 80001002 00000002 00000004 00000002 00000003 00000004 00001267 "
                            "00000004 00000004 00000000 00000005 0000002C 00000006 00000024 00000007 00000004 0000000A "
                            "00000008 00000004 00000002 00000009 00000004 00000001"),
              ToFrame(body));
}

TEST(CommProtocol, CarriesValuesByTheirType)
{
    CAttributeStore sent;
    sent.SetByte(1, 0xAB);
    sent.SetULong(2, 0x1'0000'0005);
    sent.SetLong(3, -1);
    sent.SetString(4, "text");
    sent.SetBinary(5, "\x01\x00\x02", 3);
    sent.SetBinary(6, nullptr, 0);
    sent.SetBool(7, true);
    TLV body;
    ASSERT_TRUE(CCommProtocol::BuildRequest(COMM_CMD_INIT, 1, kProcess, &sent, body));
    CAttributeStore received;
    ASSERT_TRUE(CCommProtocol::ParseRequest(body, nullptr, nullptr, nullptr, &received));

    const struct
    {
        uint64_t id;
        uint32_t type;
        const char* value; // in the host's order
    } rows[] = {
        {1, ATTR_TYPE_BYTE, "AB"},
        {2, ATTR_TYPE_ULONG, "0500000000000000"},
        {3, ATTR_TYPE_ULONG, "FFFFFFFF00000000"},
        {4, ATTR_TYPE_STRING, "74657874"},
        {5, ATTR_TYPE_BINARY, "010002"},
        {6, ATTR_TYPE_BINARY, ""},
        {7, ATTR_TYPE_BINARY, "01"},
    };
    EXPECT_EQ(std::size(rows), received.GetCount());
    for (const auto& row : rows) {
        SCOPED_TRACE(row.id);
        const CAttribute* attribute = received.Find(row.id);
        ASSERT_NE(nullptr, attribute);
        EXPECT_EQ(row.type, attribute->GetType());
        EXPECT_EQ(row.value, ToHexText(attribute->GetValue(), attribute->GetSize()));
    }

    sent.SetString(4, "");
    EXPECT_FALSE(CCommProtocol::BuildRequest(COMM_CMD_INIT, 1, kProcess, &sent, body)) << "an empty text can't travel";
    EXPECT_EQ(0u, body.GetSize());
}

TEST(CommProtocol, RefusesDamagedRequests)
{
    const std::string header = "00000001 00000004 00001004 00000002 00000004 00000003 00000003 00000004 00001267 ";
    const struct
    {
        const char* what;
        std::string body;
        bool isTaken;
    } rows[] = {
        {"no attributes", header, true},
        {"an empty list", header + "00000005 00000000", true},
        {"something behind the list", header + "00000005 00000000 00000063 00000000", true},
        {"only a command", "00000001 00000004 00001004", false},
        {"sequence before command", "00000002 00000004 00000003 00000001 00000004 00001004 00000003 00000004 00001267",
         false},
        {"a short command", "00000001 00000002 1004 00000002 00000004 00000003 00000003 00000004 00001267", false},
        {"another item than the list", header + "00000006 00000000", false},
        {"a list of half an item", header + "00000005 00000004 00000006", false},
        {"an attribute without value",
         header + "00000005 00000020 00000006 00000018 00000007 00000004 00000001 00000008 00000004 00000004", false},
        {"a byte of two bytes",
         header + "00000005 0000002A 00000006 00000022 00000007 00000004 00000001 00000008 00000004 00000001 "
                  "00000009 00000002 0102",
         false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const std::vector<uint8_t> bytes = FromHexText(row.body.c_str());
        ASSERT_FALSE(bytes.empty());
        TLV body(bytes.data(), bytes.size(), false);
        CAttributeStore list;
        uint32_t command = 0;
        EXPECT_EQ(row.isTaken, CCommProtocol::ParseRequest(body, &command, nullptr, nullptr, &list));
        EXPECT_EQ(row.isTaken ? COMM_CMD_NOTIFY : 0u, command);
    }

    uint32_t command;
    const std::vector<uint8_t> lone = FromHexText("00000001 00000004 00001004");
    EXPECT_FALSE(CCommProtocol::PeekCommand(lone.data(), lone.size(), &command));
    const std::vector<uint8_t> whole = FromHexText(header.c_str());
    EXPECT_TRUE(CCommProtocol::PeekCommand(whole.data(), whole.size(), &command));
}

TEST(CommProtocol, TakesOnlyTheExpectedResponse)
{
    constexpr uint32_t kShown = COMM_CMD_SHOW | COMM_CMD_RESPONSE_FLAG;
    const struct
    {
        const char* what;
        uint32_t command, sequence, process, status;
        bool isTaken;
    } rows[] = {
        {"right", kShown, 2, kProcess, 0, true},
        {"refused", kShown, 2, kProcess, COMM_STATUS_REFUSED, false},
        {"another number", kShown, 3, kProcess, 0, false},
        {"another process", kShown, 2, kProcess + 1, 0, false},
        {"no response", COMM_CMD_SHOW, 2, kProcess, 0, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TLV body;
        ASSERT_TRUE(CCommProtocol::BuildResponse(row.command, row.sequence, row.process, row.status, nullptr, body));
        EXPECT_EQ(row.isTaken, CCommProtocol::ParseResponse(body, kShown, 2, kProcess, nullptr, nullptr));
    }
}
