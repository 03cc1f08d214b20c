#include "tests/base/cardlib/test_cards.h"

namespace {

EidProfile WithDeviceCertificate()
{
    EidProfile profile;
    profile.deviceCertificate = true;
    profile.recyclable = true;
    return profile;
}

/// The simulated card keeps its device key in container 0; this one says that it is in another.
void MoveDeviceContainer(CConnectedCard& card, uint8_t index, uint8_t keyNumber = 0)
{
    card.answer = [&card, index, keyNumber](Bytes command) {
        if (command[1] == 0x74 && command[2] == index) {
            command[2] = 0;
            command[3] ^= keyNumber;
        }
        Bytes answer = card.chip.transmit(command);
        if (command == Hex("B010010100"))
            answer[answer.size() - 3] = index;
        return answer;
    };
}

BKMD_RESULT GetContainers(BKMD_CARD_DATA& card, BKMD_CONTAINERS_INFO& list)
{
    return BKMD_Usage_GetContainersInfo(BKMD_Usage_MakeTable(card), list);
}

} // namespace

TEST(ContainerMap, ChangesOneRecordOrSaysWhyNot)
{
    const container_map_record old = MakeRecord(u"old", 3, 1024, 1024), source = MakeRecord(u"new", 0, 2048, 1536);
    Bytes image = MakeMap({old, old});
    const auto change = [&](size_t length, size_t index, const container_map_record* from, unsigned long mask) {
        return BKMD_CmapFile_ChangeContainerDataByIndex(image.data(), length, index, from, mask);
    };
    EXPECT_EQ(kOk, change(0, 0, &source, BK_MD_CMAP_DELETE));
    EXPECT_EQ(SCARD_E_UNEXPECTED, change(87, 0, &source, BK_MD_CMAP_DELETE));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, change(172, 2, &source, BK_MD_CMAP_DELETE));
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER, change(172, 1, &source, 0x003));
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER, change(172, 1, nullptr, 0x100));
    EXPECT_EQ(kOk, change(172, 1, &source, 0x185));
    EXPECT_EQ(MakeMap({old, MakeRecord(u"new", 1, 2048, 1024)}), image);

    BKMD_EXPANDED_RECORD expanded;
    EXPECT_EQ(kOk, BKMD_CmapFile_ReadRecord(image.data(), image.size(), 1, &expanded));
    EXPECT_TRUE(expanded.valid && !expanded.isDefault);
}

TEST(ContainerMap, NamesTheDeviceContainerAfterTheCard)
{
    const std::pair<const char*, std::u16string> rows[] = {
        {"0000", u"Talvo+ certificate 08090A0B0C0D0E0F"},
        {"F006", u"Talvo+ certificate 060708090A0B0C0D0E0F"},
        {"F010", u"Talvo+ certificate "},
        {"F005", u""},
        {"F011", u""},
    };
    for (const auto& [start, name] : rows) {
        CCardContext card;
        const Bytes cln = Hex(start) + Hex("02030405060708090A0B0C0D0E0F");
        std::copy(cln.begin(), cln.end(), card.info.cln);
        container_map_record record = MakeRecord(std::u16string(40, u'x'), 1);
        BKMD_BuildDeviceContainerName(card, record);
        EXPECT_EQ(MakeMap({MakeRecord(name, 1)}), MakeMap({record})) << start;
    }
}

TEST(ContainerUsage, GathersRecordsCertificatesAndKeys)
{
    CConnectedCard card;
    BKMD_CONTAINERS_INFO list;
    EXPECT_EQ(kOk, GetContainers(card, list));
    EXPECT_EQ(0u, list.GetCount());

    card.LogIn();
    ASSERT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(1, 1, 1024, false)));
    ASSERT_EQ(kOk, card.Create("mscp", "kxc01", bytesOf("certificate")));
    ASSERT_EQ(kOk,
              card.Write("mscp", "cmapfile",
                         MakeMap({MakeRecord(std::u16string(40, u'x'), 0, 2048), MakeRecord(u"key", 3, 0, 1024)})));
    ASSERT_EQ(kOk, GetContainers(card, list));
    ASSERT_EQ(2u, list.GetCount());
    EXPECT_EQ(MakeMap({MakeRecord(std::u16string(39, u'x'), 0, 2048)}), MakeMap({list[0].record}));
    EXPECT_TRUE(!list[0].valid && list[0].signatureCertificate.IsEmpty() && list[0].signatureKey.modulus.IsEmpty());
    EXPECT_TRUE(list[1].valid && list[1].isDefault && list[1].containerIndex == 1);
    EXPECT_EQ(bytesOf("certificate"), ToBytes(list[1].exchangeCertificate));
    EXPECT_EQ(128u, list[1].exchangeKey.modulus.GetLength());
    EXPECT_EQ("010001", Text(ToBytes(list[1].exchangeKey.publicExponent)));

    // Neither a failure of the reader nor a lack of memory may look like a container without keys.
    for (int command = 1; command <= 6; ++command) {
        card.chip.fault(CardFault::Lost, command, 0x74);
        EXPECT_EQ(kReaderFailure, GetContainers(card, list)) << command;
    }
    int allowed = 0;
    while (CTestMemory::allocationsLeft = allowed, GetContainers(card, list) == SCARD_E_NO_MEMORY)
        ++allowed;
    EXPECT_EQ(128u, list[1].exchangeKey.modulus.GetLength());
    EXPECT_EQ(bytesOf("certificate"), ToBytes(list[1].exchangeCertificate));
}

TEST(ContainerUsage, RefusesAMapOfAWrongLength)
{
    CConnectedCard card;
    BKMD_CONTAINERS_INFO list;
    for (const auto& [length, result] :
         {std::pair<size_t, BKMD_RESULT>{87, 1}, {256 * 86, 0}, {257 * 86, SCARD_E_UNEXPECTED}}) {
        card.chip.files().put("mscp", "cmapfile", Bytes(length));
        EXPECT_EQ(result, GetContainers(card, list));
    }
}

TEST(DeviceCertificate, IsAFileThatCanOnlyBeRead)
{
    CConnectedCard card(WithDeviceCertificate());
    card.LogIn();
    uint8_t index = 9;
    ASSERT_TRUE(BKMD_HasDeviceCertificate(card, &index));
    EXPECT_EQ(0, index);
    EXPECT_EQ((Lines{"cmapfile", "ksc00"}), card.List("mscp"));
    const Bytes certificate = card.Read("mscp", "ksc00");
    ASSERT_GT(certificate.size(), 100u);
    EXPECT_EQ(Hex("3082") + twoBytes(certificate.size() - 4), slice(certificate, 0, 4));

    const Bytes map = card.Read("mscp", "cmapfile");
    card.TakeSent();
    EXPECT_EQ(SCARD_E_NO_ACCESS, card.Write("mscp", "ksc00", bytesOf("other")));
    EXPECT_EQ(SCARD_E_NO_ACCESS, BKMD_DeleteFile(card, "mscp", "ksc00"));
    EXPECT_EQ(SCARD_E_NO_ACCESS, BKMD_DeleteFile(card, "mscp", "cmapfile"));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, card.Write("mscp", "cmapfile", {}));
    for (size_t changed : {0, 79, 80, 82, 85}) {
        Bytes other = map;
        other[changed] ^= 1;
        EXPECT_EQ(SCARD_E_NO_ACCESS, card.Write("mscp", "cmapfile", other)) << changed;
    }
    EXPECT_EQ(card.CountSent(""), card.CountSent("B010"));
    EXPECT_EQ(kOk, card.Write("mscp", "cmapfile", map + MakeMap({MakeRecord(u"more", 1)})));
    EXPECT_EQ(kOk, card.Create("mscp", "kxc00", bytesOf("other")));
}

TEST(DeviceCertificate, SurvivesACardThatTellsTooLittle)
{
    CConnectedCard card(WithDeviceCertificate());
    uint8_t index = 9;
    card.chip.fault(CardFault::Status, 3, 0x10, 0x6B00);
    EXPECT_TRUE(BKMD_HasDeviceCertificate(card, &index));
    EXPECT_EQ(BK_MD_INDEX_NONE, index);

    MoveDeviceContainer(card, 1); // beyond the map
    EXPECT_TRUE(BKMD_HasDeviceCertificate(card, &index));
    EXPECT_EQ(1, index);
    EXPECT_FALSE(card.info.deviceContainerLoaded);

    for (const char* object : {"01 0001 02", "01 0001 02 07 0000", "07 0000 01 0001 02"}) {
        card.answer = [&](const Bytes&) { return Bytes(2) + Hex(object) + Hex("9000"); };
        CCardBuffer certificate;
        EXPECT_EQ(SCARD_E_FILE_NOT_FOUND, BKMD_ReadDeviceCertificate(card, certificate)) << object;
    }
    CConnectedCard without;
    EXPECT_FALSE(BKMD_HasDeviceCertificate(without, &index));
}

TEST(DeviceCertificate, StaysProtectedWhenTheReaderLosesAQuestion)
{
    for (int question : {1, 2}) {
        SCOPED_TRACE(question);
        CConnectedCard card(WithDeviceCertificate());
        card.LogIn();
        card.chip.fault(CardFault::Lost, question, 0x10);
        EXPECT_EQ(SCARD_E_NO_ACCESS, BKMD_DeleteFile(card, "mscp", "cmapfile"));
        EXPECT_NE(nullptr, card.chip.files().find("mscp", "cmapfile"));
    }

    CScriptedCard unknown({"", "", "9000", "9000"});
    EXPECT_EQ(kReaderFailure, BKMD_DeleteFile(unknown, "mscp", "cmapfile"));
    EXPECT_EQ(0u, unknown.CountSent("B0A8"));
}

TEST(FreeNonAuthenticated, KeepsTheMapOfACardThatMayHaveADeviceContainer)
{
    CConnectedCard card(WithDeviceCertificate());
    const Bytes map = card.Read("mscp", "cmapfile");
    card.answer = [&](const Bytes& command) {
        return command == Hex("B010050000") ? Bytes() : card.chip.transmit(command);
    };
    EXPECT_EQ(kReaderFailure, BKMD_FreeNonAuthenticated(card));
    EXPECT_EQ(map, card.Read("mscp", "cmapfile"));
}

TEST(FreeNonAuthenticated, EmptiesACardWithoutALogin)
{
    EidProfile profile;
    profile.recyclable = true;
    CConnectedCard card(profile);
    card.LogIn();
    ASSERT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(0, 0, 1024, true)));
    ASSERT_EQ(kOk, card.Write("mscp", "cmapfile", MakeMap({MakeRecord(u"key", 1, 1024)})));
    ASSERT_EQ(kOk, card.Create("mscp", "ksc00", bytesOf("certificate")) | card.Create("mscp", "stays", {}, 0x35) |
                       card.Create("bk_p11", "data00", bytesOf("private"), BK_MD_ACCESS_PRIVATE));
    ASSERT_EQ(kOk, BKMD_Deauthenticate(card, BK_MD_ROLE_ALL));

    EXPECT_EQ(kOk, BKMD_FreeNonAuthenticated(card));
    EXPECT_EQ("B026FF00", card.TakeSent().back());
    EXPECT_FALSE(card.chip.keys().has({0, 0}));
    EXPECT_EQ((Lines{"cmapfile", "stays"}), card.List("mscp"));
    EXPECT_EQ(Lines{}, card.List("bk_p11"));
    EXPECT_EQ(Bytes(), card.Read("mscp", "cmapfile"));
    EXPECT_EQ(Hex("00 01 0100 0100"), card.Read("", "cardcf"));

    card.chip.fault(CardFault::Status, 1, 0xA8, 0x6985);
    EXPECT_EQ(SCARD_W_SECURITY_VIOLATION, BKMD_FreeNonAuthenticated(card));
    EXPECT_EQ("B026FF00", card.TakeSent().back());

    CConnectedCard ordinary;
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_FreeNonAuthenticated(ordinary));
    EXPECT_EQ(Lines{"B0100C0000"}, ordinary.TakeSent());
}

TEST(FreeNonAuthenticated, RaisesTheCountersAfterwardsWhereThatTookALogin)
{
    EidProfile profile;
    profile.recyclable = profile.strict = true;
    CConnectedCard card(profile);
    EXPECT_EQ(kOk, BKMD_FreeNonAuthenticated(card));
    EXPECT_EQ(Hex("00 01 0100 0100"), card.Read("", "cardcf"));
}

TEST(FreeNonAuthenticated, KeepsTheDeviceContainerAtItsIndex)
{
    for (uint8_t keyNumber : {0, 1}) {
        SCOPED_TRACE(int{keyNumber});
        CConnectedCard card(WithDeviceCertificate());
        MoveDeviceContainer(card, 3, keyNumber);
        const container_map_record other = MakeRecord(u"other", 1, 2048), free;
        if (keyNumber == 0)
            card.chip.files().put("mscp", "cmapfile", MakeMap({other, other, other, other, other}));
        else
            ASSERT_TRUE(card.chip.files().load(Hex(Name("mscp")), {})); // and there is no map at all

        EXPECT_EQ(kOk, BKMD_FreeNonAuthenticated(card));
        const container_map_record device =
            MakeRecord(u"Talvo+ certificate 6031000000020001", 1, keyNumber == 0 ? 1024 : 0, keyNumber == 1 ? 1024 : 0);
        EXPECT_EQ(MakeMap({free, free, free, device}), card.Read("mscp", "cmapfile"));
        EXPECT_EQ((Lines{"cmapfile", keyNumber == 0 ? "ksc03" : "kxc03"}), card.List("mscp"));
    }
}
