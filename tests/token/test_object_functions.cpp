// Creating, copying and destroying objects, and who may.

#include "tests/token/cardless_token.h"

namespace {

// Short names keep the columns of the table below readable.
constexpr CK_RV OK = CKR_OK, RO = CKR_SESSION_READ_ONLY, NO = CKR_USER_NOT_LOGGED_IN;
// These constants have the values 0 to 4 in this order, so a state serves directly as the index
// into a row's codes. Reordering the list would not change which code is looked up, but it would
// make the columns misleading.
constexpr CK_STATE kStates[] = {CKS_RO_PUBLIC_SESSION, CKS_RO_USER_FUNCTIONS, CKS_RW_PUBLIC_SESSION,
                                CKS_RW_USER_FUNCTIONS, CKS_RW_SO_FUNCTIONS};

using Action = CK_RV (*)(CCardlessToken&, CK_OBJECT_HANDLE, const Attrs&);
// The lambdas capture nothing and so convert to plain function pointers, which lets the test
// compare a row's action with kChange and kDestroy. This one ignores the handle and makes a second
// object from the template.
constexpr Action kCreate = [](CCardlessToken& t, CK_OBJECT_HANDLE, const Attrs& a) { return t.Create(a); };
constexpr Action kCopy = [](CCardlessToken& t, CK_OBJECT_HANDLE h, const Attrs&) { return t.Copy(h); };
// Names the destination itself, so the copy is meant for the card wherever the source lies,
// whereas kCopy leaves the destination to the source.
constexpr Action kCopyToToken = [](CCardlessToken& t, CK_OBJECT_HANDLE h, const Attrs&) { return t.Copy(h, kOnToken); };
constexpr Action kCopyToSession = [](CCardlessToken& t, CK_OBJECT_HANDLE h, const Attrs&) {
    return t.Copy(h, {{CKA_TOKEN, false}});
};
constexpr Action kChange = [](CCardlessToken& t, CK_OBJECT_HANDLE h, const Attrs&) {
    return t.Change(h, {{CKA_LABEL, "new"}});
};
constexpr Action kDestroy = [](CCardlessToken& t, CK_OBJECT_HANDLE h, const Attrs&) { return t.Remove(h); };

} // namespace

// Runs every action in every session state on a token that already holds one object. The table
// also fixes which refusal wins: creating on the token without login is CKR_SESSION_READ_ONLY in a
// read-only session and CKR_USER_NOT_LOGGED_IN in a read-write one. The last two columns, user and
// officer in a read-write session, allow every row.
TEST(TokenObjects, EachSessionStateHasItsRights)
{
    const struct
    {
        const char* what;
        Action action;
        Attrs object;
        CK_RV codes[5]; // by kStates
        // The card calls expected when the action succeeds; a refused action must not reach the
        // card at all. An empty text means that the action concerns the session only.
        const char* cardCall;
    } rows[] = {
        {"create", kCreate, {}, {OK, OK, OK, OK, OK}, ""},
        {"create private", kCreate, kPrivate, {NO, NO, NO, OK, OK}, ""},
        {"create on token", kCreate, kOnToken, {RO, RO, NO, OK, OK}, "create;"},
        {"create private on token", kCreate, kOnToken + kPrivate, {RO, RO, NO, OK, OK}, "create;"},
        {"copy", kCopy, {}, {OK, OK, OK, OK, OK}, ""},
        {"copy private", kCopy, kPrivate, {NO, NO, NO, OK, OK}, ""},
        {"copy token object", kCopy, kOnToken, {NO, NO, NO, OK, OK}, "copy;"},
        {"copy token object to token", kCopyToToken, kOnToken, {RO, RO, NO, OK, OK}, "copy;"},
        {"copy to token", kCopyToToken, {}, {NO, NO, NO, OK, OK}, "copy;"},
        {"copy from token", kCopyToSession, kOnToken, {OK, OK, OK, OK, OK}, ""},
        {"copy private from token", kCopyToSession, kOnToken + kPrivate, {NO, NO, NO, OK, OK}, ""},
        {"change", kChange, {}, {OK, OK, OK, OK, OK}, ""},
        {"change private", kChange, kPrivate, {NO, NO, NO, OK, OK}, ""},
        {"change token object", kChange, kOnToken, {RO, RO, NO, OK, OK}, "rewrite;"},
        {"destroy", kDestroy, {}, {OK, OK, OK, OK, OK}, ""},
        {"destroy private", kDestroy, kPrivate, {OK, OK, NO, OK, OK}, ""},
        {"destroy token object", kDestroy, kOnToken, {RO, RO, NO, OK, OK}, "destroy;"},
    };
    for (const auto& row : rows)
        for (CK_STATE state : kStates) {
            SCOPED_TRACE(testing::Message() << row.what << ", state " << state);
            CCardlessToken token;
            // The object is added before the state under test is opened, so a state without the
            // right to create it can still be tried on it.
            const CK_OBJECT_HANDLE object = token.Add(Data() + row.object);
            token.Open(state);
            EXPECT_EQ(row.codes[state], row.action(token, object, Data() + row.object));
            const bool isDone = row.codes[state] == OK;
            // Compares the calls of the action alone: "create on token" adds one token object
            // beforehand and still expects a single "create;".
            EXPECT_EQ(isDone ? row.cardCall : "", token.cardCalls);
            // One object was there before. A refusal or a change leaves 1, destroying leaves 0,
            // and creating or copying leaves 2. The || binds tighter than the ?:, so both cases of
            // 1 are settled first.
            const size_t objectsAfter = !isDone || row.action == kChange ? 1 : row.action == kDestroy ? 0 : 2;
            EXPECT_EQ(objectsAfter, token.GetObjects().GetCount());
        }
}

// Several templates have two faults, and the expected code tells which check comes first. An AES
// key of 20 bytes marked as trusted is refused for its size, and a secret key for the token
// without login is refused as unsupported, not for the missing login. Reordering the checks in the
// token changes these codes.
TEST(TokenObjects, TheFirstFaultOfATemplateDecides)
{
    constexpr CK_RV INCOMPLETE = CKR_TEMPLATE_INCOMPLETE, INCONSISTENT = CKR_TEMPLATE_INCONSISTENT;
    // Holds the class and nothing else, so rows can use it as it is for a missing certificate type
    // or add the type they want to test.
    const Attrs certificate = {{CKA_CLASS, CKO_CERTIFICATE}};
    const struct
    {
        const char* what;
        Attrs attributes;
        CK_RV code;
        // The code for kOtherDialect. Members are initialized in order of declaration, so a row
        // that leaves this out gets its own code and expects the same from both dialects; it must
        // stay below code.
        CK_RV otherCode = code;
        CK_STATE state = CKS_RW_USER_FUNCTIONS;
    } rows[] = {
        {"nothing", {}, CKR_ARGUMENTS_BAD},
        {"no class", kOnToken, INCOMPLETE, INCONSISTENT},
        {"no class, read-only session", kOnToken, RO, RO, CKS_RO_USER_FUNCTIONS},
        {"a class of two bytes", {{CKA_CLASS, Bytes(2)}}, INCONSISTENT},
        {"no key type, trusted", kTrusted + Attrs{{CKA_CLASS, CKO_PUBLIC_KEY}}, INCONSISTENT, INCOMPLETE},
        {"DSA", {{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_KEY_TYPE, CKK_DSA}}, CKR_KEY_TYPE_INCONSISTENT},
        {"EC", EcPublic(), OK, CKR_KEY_TYPE_INCONSISTENT},
        {"no value, wrong type", {{CKA_CLASS, CKO_SECRET_KEY}, {CKA_KEY_TYPE, CKK_RSA}}, INCONSISTENT, INCOMPLETE},
        {"generic secret", Secret(CKK_GENERIC_SECRET, Bytes(16)), CKR_KEY_TYPE_INCONSISTENT},
        {"AES of 20 bytes, trusted", Secret(CKK_AES, Bytes(20)) + kTrusted, CKR_KEY_SIZE_RANGE},
        {"AES of 8 bytes", Secret(CKK_AES, Bytes(8)), CKR_KEY_SIZE_RANGE},
        {"DES2 of 24 bytes", Secret(CKK_DES2, Bytes(24)), CKR_KEY_SIZE_RANGE},
        {"Camellia of 24 bytes", Secret(CKK_CAMELLIA, Bytes(24)), OK},
        {"no certificate type", certificate, INCONSISTENT, INCOMPLETE},
        {"WTLS", certificate + Attrs{{CKA_CERTIFICATE_TYPE, CKC_WTLS}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"hardware feature", {{CKA_CLASS, CKO_HW_FEATURE}}, CKR_ATTRIBUTE_TYPE_INVALID},
        {"a modulus for data, no login", Data() + kPrivate + Attrs{{CKA_MODULUS, Bytes(1)}}, CKR_ATTRIBUTE_TYPE_INVALID,
         CKR_ATTRIBUTE_TYPE_INVALID, CKS_RW_PUBLIC_SESSION},
        {"local key", Aes() + Attrs{{CKA_LOCAL, true}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"secret key on the token, no login", Aes() + kOnToken, CKR_FUNCTION_NOT_SUPPORTED, CKR_FUNCTION_NOT_SUPPORTED,
         CKS_RW_PUBLIC_SESSION},
        {"no certificate", TokenCertificate() + Attrs{{CKA_TOKEN, false}}, CKR_DATA_INVALID},
    };
    for (const auto& row : rows)
        for (const token_dialect* dialect : {&kIasDialect, &kOtherDialect}) {
            SCOPED_TRACE(testing::Message() << row.what << ", " << dialect->className);
            // A new token for each dialect starts without objects, which the count at the end of
            // the loop relies on.
            CCardlessToken token(*dialect);
            token.SetState(row.state);
            const CK_RV expected = dialect == &kIasDialect ? row.code : row.otherCode;
            EXPECT_EQ(expected, token.Create(row.attributes));
            // A refused template must leave nothing behind: the count is 1 exactly when the
            // creation succeeds.
            EXPECT_EQ(expected == OK, token.GetObjects().GetCount() == 1);
        }
}

TEST(TokenObjects, OnlyTheOfficerSaysWhatIsTrusted)
{
    // The second entry of a type is the one that the object would keep.
    const Attrs twice = Attrs{{CKA_TRUSTED, false}} + kTrusted;
    // Tries a certificate, a public key and a secret key, each with a plain and a doubled entry. A
    // check that stopped at the first entry of the doubled one would read false and let true
    // through.
    for (const Attrs& object : {TokenCertificate(), EcPublic(), Aes()})
        for (const Attrs& trust : {kTrusted, twice}) {
            CCardlessToken token;
            const CK_OBJECT_HANDLE plain = token.Add(object);
            EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, token.Create(object + trust));
            EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, token.Copy(plain, trust));
            EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, token.Change(plain, trust));
            // The refused change must not have touched the object, not even in part.
            EXPECT_FALSE(token.GetObject(plain)->GetBool(CKA_TRUSTED));

            token.SetState(CKS_RW_SO_FUNCTIONS);
            EXPECT_EQ(OK, token.Create(object + trust));
            EXPECT_EQ(OK, token.Copy(plain, trust));
            // Leaves the object itself trusted, which the last two checks need.
            EXPECT_EQ(OK, token.Change(plain, trust));

            token.SetState(CKS_RW_USER_FUNCTIONS);
            // No attribute is passed here: the copy would take over the trust that the officer has
            // just set, so a user may not make it. For the same reason even the label of the
            // trusted object is closed to the user.
            EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, token.Copy(plain));
            EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, token.Change(plain, {{CKA_LABEL, "mine"}}));
        }
}

TEST(TokenObjects, TheContainerNameGoesToTheStore)
{
    // Longer than one dialect accepts: of the 50 characters kIasDialect passes on the first 39,
    // while kOtherDialect passes on all of them.
    const std::string name(50, 'n');
    const struct
    {
        const token_dialect& dialect;
        // A zero byte ends the name, so {'a', 0, 'b'} arrives as "a". A name that is empty or
        // begins with a zero byte counts as no name, and the call is then recorded without the
        // space.
        Bytes given;
        std::string call;
    } rows[] = {
        {kIasDialect, Text(name.c_str()), "create " + name.substr(0, 39) + ";"},
        {kOtherDialect, Text(name.c_str()), "create " + name + ";"},
        {kIasDialect, {'a', 0, 'b'}, "create a;"},
        {kIasDialect, {0}, "create;"},
        {kIasDialect, {}, "create;"},
    };
    for (const auto& row : rows) {
        CCardlessToken token(row.dialect);
        EXPECT_EQ(OK, token.Create(TokenCertificate() + Attrs{{CKA_CUSTOM_TOKEN_CONTAINER_NAME, row.given}}));
        EXPECT_EQ(row.call, token.cardCalls);
    }
}

// Session objects, token objects and copies draw their handles from one counter. A number is not
// used again after its object is gone, so an application with an old handle gets an error and not
// somebody else's object.
TEST(TokenObjects, NoHandleIsGivenTwice)
{
    CCardlessToken token;
    EXPECT_EQ(1U, token.Add(Data()));
    EXPECT_EQ(2U, token.Add(Data() + kOnToken));
    EXPECT_EQ(OK, token.Copy(1));
    EXPECT_EQ(3U, token.made);
    EXPECT_EQ(OK, token.Remove(3));
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, token.Remove(3));
    // 4 and not 3, although 3 has become free.
    EXPECT_EQ(4U, token.Add(Data()));
}

TEST(TokenObjects, ACopyBelongsToTheSessionThatMadeIt)
{
    CCardlessToken token;
    const CK_OBJECT_HANDLE source = token.Add(EcPublic());
    // Opened after the source is added, so that token.session names the session that makes the
    // copy.
    token.Open(CKS_RO_PUBLIC_SESSION);
    ASSERT_EQ(OK, token.Copy(source, {{CKA_LABEL, "copy"}}));
    // The owner found through the copy's handle must be the session that made the copy.
    EXPECT_EQ(token.GetSession(token.session), token.GetSession(token.made, true));
    EXPECT_EQ(Read(*token.GetObject(source), CKA_EC_POINT), Read(*token.GetObject(token.made), CKA_EC_POINT));
    EXPECT_STREQ("copy", token.GetObject(token.made)->GetString(CKA_LABEL));
    // The new label went to the copy only; the source still has none.
    EXPECT_EQ("", Read(*token.GetObject(source), CKA_LABEL));
}

TEST(TokenObjects, SomeCopiesAreRefused)
{
    CCardlessToken token;
    // The sources are added while the table is built, all to the same token. Six objects get
    // handles this way, so 99 belongs to none.
    const struct
    {
        const char* what;
        CK_OBJECT_HANDLE source;
        Attrs changes;
        CK_RV code;
    } rows[] = {
        {"the card's private key", token.Add(EcPrivate() + kOnToken), {{CKA_TOKEN, false}}, CKR_FUNCTION_NOT_SUPPORTED},
        {"the card's public key", token.Add(EcPublic() + kOnToken), {}, CKR_FUNCTION_NOT_SUPPORTED},
        {"a public key onto the card", token.Add(EcPublic()), kOnToken, CKR_FUNCTION_NOT_SUPPORTED},
        {"a key that becomes readable", token.Add(EcPrivate()), {{CKA_SENSITIVE, false}}, CKR_ATTRIBUTE_READ_ONLY},
        {"another class", token.Add(Data()), {{CKA_CLASS, CKO_CERTIFICATE}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"the hardware feature", token.AddHardwareFeature(), {}, CKR_OBJECT_HANDLE_INVALID},
        {"no object", 99, {}, CKR_OBJECT_HANDLE_INVALID},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // A value that no copy here would get. Without it, the check for 0 below could pass
        // although the failed call never wrote the handle.
        token.made = 77;
        EXPECT_EQ(row.code, token.Copy(row.source, row.changes));
        EXPECT_EQ(0U, token.made);
    }
    // A template pointer with a count of 0 and a null pointer with a count of 1 are both refused
    // as bad arguments, though the table expects another code for this source.
    CK_ATTRIBUTE entry{};
    EXPECT_EQ(CKR_ARGUMENTS_BAD, token.Call(&Token::CopyObject, rows[0].source, &entry, 0, &token.made));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, token.Call(&Token::CopyObject, rows[0].source, nullptr, 1, &token.made));
}

// Fixes the outcome of a search at its start, except that objects destroyed meanwhile drop out.
TEST(TokenObjects, ASearchGoesOnWhileObjectsComeAndGo)
{
    CCardlessToken token;
    // Takes handle 1 and must not turn up in a search without a template, so the results below
    // begin at 2.
    token.AddHardwareFeature();
    // Gives the handles 2 to 6, with token objects at 2, 4 and 6 and session objects at 3 and 5,
    // so that both kinds are found.
    for (int i = 0; i < 5; ++i)
        token.Add(i % 2 ? Data() : Data() + kOnToken);
    // Fetches at most two handles and cuts the list to the number really found. It checks with
    // EXPECT because ASSERT needs a function that returns void.
    const auto next = [&] {
        std::vector<CK_OBJECT_HANDLE> found(2);
        CK_ULONG count = 0;
        EXPECT_EQ(OK, token.Call(&Token::FindObjects, found.data(), found.size(), &count));
        found.resize(count);
        return testing::PrintToString(found);
    };

    ASSERT_EQ(OK, token.Call(&Token::FindObjectsInit, nullptr, 0));
    EXPECT_EQ("{ 2, 3 }", next());
    EXPECT_EQ(CKR_OPERATION_ACTIVE, token.Call(&Token::FindObjectsInit, nullptr, 0));
    EXPECT_EQ(OK, token.Remove(4));
    // Gets handle 7. The search has already begun, so 7 must not appear, and neither must 4, which
    // was found at the start but is gone; the next pair is therefore 5 and 6.
    token.Add(Data());
    EXPECT_EQ("{ 5, 6 }", next());
    // Running out of objects is no error and does not end the search: FindObjectsFinal still has
    // to be called and succeeds once.
    EXPECT_EQ("{}", next());
    EXPECT_EQ(OK, token.Call(&Token::FindObjectsFinal));
    EXPECT_EQ(CKR_OPERATION_NOT_INITIALIZED, token.Call(&Token::FindObjectsFinal));
}
