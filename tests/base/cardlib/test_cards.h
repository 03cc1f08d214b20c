/// Card contexts for tests: with a script in the card's place, and with the simulated eiD card.
#pragma once

#include "base/cardlib/cardlib.h"
#include "common/bytes/hex_text.h"
#include "deployment_keys.h"
#include "tests/card/eid/eid_card.h"

#include <deque>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <set>

constexpr BKMD_RESULT kOk = 0;
constexpr BKMD_RESULT kReaderFailure = SCARD_E_COMM_DATA_LOST;

inline Bytes Hex(const std::string& text) { return FromHexText(text.c_str()); }
inline std::string Text(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }
inline Bytes ToBytes(const CCardBuffer& buffer) { return Bytes(buffer.begin(), buffer.end()); }
inline std::string Repeat(const std::string& hex, size_t count)
{
    return count == 0 ? "" : hex + Repeat(hex, count - 1);
}

/// The field of 8 bytes, in hex.
inline std::string Name(std::string name)
{
    name.resize(8);
    return Text(bytesOf(name));
}

/// Commands or answers in hex, with blanks or without.
using Lines = std::vector<std::string>;
inline Lines Tidy(Lines lines)
{
    for (std::string& line : lines)
        line = Text(Hex(line));
    return lines;
}

/// The memory of the card contexts below. It can run out, and it looks at what comes back.
struct CTestMemory
{
    static inline std::map<void*, size_t> blocks;
    static inline int allocationsLeft = -1; // negative: any number
    static inline size_t largest = 0;
    static inline Bytes freed; // what the blocks held

    static void* Allocate(size_t size)
    {
        if (size == 0 || allocationsLeft == 0)
            return nullptr;
        allocationsLeft -= allocationsLeft > 0;
        largest = std::max(largest, size);
        return blocks.emplace(calloc(size, 1), size).first->first;
    }
    static void Release(void* memory)
    {
        const auto* bytes = static_cast<uint8_t*>(memory);
        freed.insert(freed.end(), bytes, bytes + blocks.at(memory));
        blocks.erase(memory);
        free(memory);
    }
};

/// The key store as a token sets it up, with the deployment's static key.
struct CTestKeys
{
    CTestKeys()
    {
        EXPECT_EQ(kOk, BKMD_DESSWProv_InitCryptoProvider(&provider, 0, 0, 0));
        EXPECT_EQ(kOk, BKMD_DESSWProv_InitDESKeyStorage(&provider, &storage));
        provider.set_key(&storage, "MK", BK_MD_KEY_KIND_DES, deployment::kEidKeyMaterial, kKeyMaterialLength);
    }
    void Bind(BKMD_SM_CONTEXT& context) { EXPECT_EQ(kOk, BKMD_CryptoSWProviderInit(&context, &state, &reference)); }

    BKMD_DESSWPROV provider;
    BKMD_DESKEY entries[7];
    BKMD_DESKEYSTORAGE storage{std::size(entries), entries};
    BKMD_CRYPTO_PROVIDER_REF reference{&provider, &storage};
    BKMD_SM_STATE state;
};

/// Records the commands. An empty answer is a failure of the reader.
class CTestCard : public CCardContext
{
public:
    CTestCard()
    {
        CTestMemory::allocationsLeft = -1;
        CTestMemory::largest = 0;
        CTestMemory::freed.clear();
        EXPECT_EQ(kOk,
                  BKMD_CardInitStruct(
                      *this, reinterpret_cast<BKMD_CARD_HANDLE>(this), CTestMemory::Allocate, nullptr,
                      CTestMemory::Release, [](BKMD_TRANSPORT*, size_t size) { return CTestMemory::Allocate(size); },
                      nullptr, [](BKMD_TRANSPORT*, void* memory) { CTestMemory::Release(memory); }, Transmit));
        keys.Bind(secureMessaging);
    }
    ~CTestCard()
    {
        BKMD_CardFreeStruct(*this);
        EXPECT_EQ(m_blocksOfOthers, CTestMemory::blocks.size()) << "memory was not freed";
    }

    /// The commands since the last call.
    Lines TakeSent() { return std::exchange(m_sent, {}); }
    /// How many of them start like this.
    size_t CountSent(const std::string& start) const
    {
        return std::count_if(m_sent.begin(), m_sent.end(),
                             [&](const std::string& line) { return line.rfind(Text(Hex(start)), 0) == 0; });
    }

    /// In the context, or in memory that has been freed.
    bool HasLeftBehind(const Bytes& secret) const
    {
        return memmem(static_cast<const BKMD_CARD_DATA*>(this), sizeof(BKMD_CARD_DATA), secret.data(), secret.size()) ||
               std::search(CTestMemory::freed.begin(), CTestMemory::freed.end(), secret.begin(), secret.end()) !=
                   CTestMemory::freed.end();
    }

    std::function<Bytes(const Bytes& command)> answer;
    BKMD_RESULT failure = kReaderFailure; // for an empty answer
    CTestKeys keys;

private:
    static BKMD_RESULT Transmit(BKMD_CARD_HANDLE handle, const uint8_t* command, size_t commandLength,
                                uint8_t* response, size_t* responseLength)
    {
        auto& card = *reinterpret_cast<CTestCard*>(handle);
        card.m_sent.push_back(ToHexText(command, commandLength));
        const Bytes answer = card.answer(Bytes(command, command + commandLength));
        std::copy_n(answer.begin(), std::min(answer.size(), *responseLength), response);
        *responseLength = answer.size();
        return answer.empty() ? card.failure : kOk;
    }

    Lines m_sent;
    const size_t m_blocksOfOthers = CTestMemory::blocks.size();
};

/// The static information of an applet 1.2 or 0.9 whose owner PINs have 12 bytes at most and whose session PINs have 8.
/// Entry 0 is the user's owner PIN, 1 the administrator's plain PIN, 2 the administrator's DES key.
inline std::string StaticInfo(bool old = false, const std::string& capabilities = "00")
{
    return std::string("0001") + (old ? "0009" : "0102") + "00" + capabilities +
           "0C08 0000 03130206 03010400 01020400 9000";
}

/// Gives the answers of a script, one for each command, and then fails.
class CScriptedCard : public CTestCard
{
public:
    explicit CScriptedCard(const Lines& answers = {})
    {
        Expect(answers);
        answer = [this](const Bytes&) {
            const Bytes next = m_answers.empty() ? Bytes() : Hex(m_answers.front());
            m_answers.erase(m_answers.begin(), m_answers.begin() + !m_answers.empty());
            return next;
        };
    }

    void Expect(const Lines& answers) { m_answers.assign(answers.begin(), answers.end()); }

    /// Has the context read StaticInfo, with the lengths 4 to 8 for the owner PIN. The script goes on behind that.
    void LoadStaticInfo(bool old = false)
    {
        m_answers.insert(m_answers.begin(), {StaticInfo(old), "002200000005 9000", "0408 0000 0000 9000"});
        EXPECT_EQ(kOk, BKMD_GetInfo(*this, &info, BK_MD_INFO_TYPE_STATIC_INFO));
        TakeSent();
    }

private:
    std::deque<std::string> m_answers;
};

/// The simulated card with its applet selected and its features read.
class CConnectedCard : public CTestCard
{
public:
    explicit CConnectedCard(const EidProfile& profile = {}) : chip(profile)
    {
        chip.power(true);
        answer = [this](const Bytes& command) { return chip.transmit(command); };
        EXPECT_EQ(kOk, BKMD_CheckAppletSelection(*this));
        EXPECT_EQ(kOk, BKMD_GetInfo(*this, &info, BK_MD_INFO_TYPE_APPLET_FEATURES));
        TakeSent();
    }

    void LogIn()
    {
        EXPECT_EQ(kOk, BKMD_Authenticate(*this, BK_MD_ROLE_USER, BKMD_AUTHENTICATION_PIN, "1234", 4, nullptr, nullptr,
                                         false));
    }

    BKMD_RESULT Create(const char* directory, const char* file, const Bytes& data, uint8_t access = BK_MD_ACCESS_PUBLIC)
    {
        return BKMD_CreateFile(*this, directory, file, data.data(), data.size(), access);
    }
    BKMD_RESULT Write(const char* directory, const char* file, const Bytes& data)
    {
        return BKMD_WriteFile(*this, directory, file, data.data(), data.size());
    }
    Bytes Read(const char* directory, const char* file)
    {
        CCardBuffer data;
        EXPECT_EQ(kOk, BKMD_ReadFile(*this, directory, file, &data)) << file;
        return ToBytes(data);
    }
    Lines List(const char* directory)
    {
        CCardBuffer list;
        EXPECT_EQ(kOk, BKMD_EnumFilesEx(*this, directory, &list, false));
        Lines names;
        for (const char* name : CFileNames(list))
            names.push_back(name);
        return names;
    }

    EidCard chip;
};

/// What a token asks for; with an exponent the card generates the key.
inline BKMD_KEY_PARAMS MakeKeyParams(uint8_t index, uint8_t keyNumber, uint64_t bits, bool forImport)
{
    return {index, keyNumber, 7, bits, forImport, 2, 6, {0, 0, 0, 0, 0, 1, 0, 1}, !forImport};
}

inline container_map_record MakeRecord(const std::u16string& name, uint8_t flags, uint16_t signatureBits = 0,
                                       uint16_t exchangeBits = 0)
{
    container_map_record record{{}, flags, 0, signatureBits, exchangeBits};
    std::copy(name.begin(), name.end(), record.name);
    return record;
}

inline Bytes MakeMap(const std::vector<container_map_record>& records)
{
    const auto* bytes = reinterpret_cast<const uint8_t*>(records.data());
    return Bytes(bytes, bytes + records.size() * kMapRecordSize);
}

/// The same bytes for the same seed, drawn from the first `variety` values.
inline Bytes MakeNoise(size_t length, uint32_t seed, unsigned variety = 256)
{
    Bytes bytes(length);
    for (uint8_t& byte : bytes)
        byte = static_cast<uint8_t>(((seed = seed * 1664525 + 1013904223) >> 16) % variety);
    return bytes;
}
