/// The error numbers that all rooms below PKCS#11 report through GetLastError, and that appear in the logs.
#pragma once

// Names and values are those of Windows, from where other programs of this field know them. 0 is success.
constexpr unsigned long kErrorInvalidHandle = 6;
constexpr unsigned long kErrorNotEnoughMemory = 8;
constexpr unsigned long kErrorInvalidData = 13;
constexpr unsigned long kErrorBadCommand = 22;
constexpr unsigned long kErrorWriteFault = 29;
constexpr unsigned long kErrorReadFault = 30;
constexpr unsigned long kErrorNotSupported = 50;
constexpr unsigned long kErrorFileExists = 80;
constexpr unsigned long kErrorInvalidParameter = 87;
constexpr unsigned long kErrorBrokenPipe = 109; // The socket is not open, or its other end has gone.
constexpr unsigned long kErrorInvalidTargetHandle = 114;
constexpr unsigned long kErrorCallNotImplemented = 120;
constexpr unsigned long kErrorInsufficientBuffer = 122;
constexpr unsigned long kErrorModuleNotFound = 126;
constexpr unsigned long kErrorProcedureNotFound = 127;
constexpr unsigned long kErrorDirNotEmpty = 145;
constexpr unsigned long kErrorTooManyThreads = 155;
constexpr unsigned long kErrorPipeNotConnected = 233;
constexpr unsigned long kErrorMoreData = 234;      // The buffer for a result is too small.
constexpr unsigned long kErrorPipeConnected = 535; // The socket is open already.
constexpr unsigned long kErrorCanNotComplete = 1003;
constexpr unsigned long kErrorProcessAborted = 1067;
constexpr unsigned long kErrorNotFound = 1168;
constexpr unsigned long kErrorAlreadyInitialized = 1247;
constexpr unsigned long kErrorFunctionFailed = 1626;
constexpr unsigned long kErrorUnsupportedType = 1630;
constexpr unsigned long kErrorObjectNotFound = 4312;
constexpr unsigned long kErrorInvalidOperation = 4317;
constexpr unsigned long kErrorObjectAlreadyExists = 5010;

constexpr unsigned long kNteBadKey = 0x80090003;
constexpr unsigned long kNteBadLen = 0x80090004;
constexpr unsigned long kNteBadData = 0x80090005;
constexpr unsigned long kNteBadSignature = 0x80090006;
constexpr unsigned long kNteBadAlgId = 0x80090008;
constexpr unsigned long kNteBadType = 0x8009000A;
constexpr unsigned long kNteBadKeyState = 0x8009000B; // A key object from the card is unusable.
constexpr unsigned long kNtePerm = 0x80090010;
constexpr unsigned long kNteNotFound = 0x80090011;
constexpr unsigned long kNteBadKeysetParam = 0x8009001F; // A key object for the card is unusable.
constexpr unsigned long kNteFail = 0x80090020;           // A cipher has failed, or a dialog cannot run.
constexpr unsigned long kNteNotSupported = 0x80090029;

constexpr unsigned long kUnexpected = 0x8000FFFF;

constexpr unsigned long kScardInternalError = 0x80100001;
constexpr unsigned long kScardInvalidHandle = 0x80100003;
constexpr unsigned long kScardInvalidParameter = 0x80100004;
constexpr unsigned long kScardNoMemory = 0x80100006;
constexpr unsigned long kScardInsufficientBuffer = 0x80100008;
constexpr unsigned long kScardNoSmartcard = 0x8010000C;
constexpr unsigned long kScardInvalidValue = 0x80100011;  // The arguments were refused before anything was sent.
constexpr unsigned long kScardCommError = 0x80100013;     // The command was not transmitted.
constexpr unsigned long kScardNotTransacted = 0x80100016; // The card gave no answer.
constexpr unsigned long kScardUnexpected = 0x8010001F;    // The card's answer is none that the command can have.
constexpr unsigned long kScardDirNotFound = 0x80100023;
constexpr unsigned long kScardFileNotFound = 0x80100024;
constexpr unsigned long kScardWriteTooMany = 0x80100028;
constexpr unsigned long kScardInvalidChv = 0x8010002A;
constexpr unsigned long kScardNoKeyContainer = 0x80100030;
constexpr unsigned long kScardSecurityViolation = 0x8010006A;
constexpr unsigned long kScardWrongChv = 0x8010006B;
constexpr unsigned long kScardChvBlocked = 0x8010006C;
constexpr unsigned long kScardEof = 0x8010006D;
constexpr unsigned long kScardCardNotAuthenticated = 0x8010006F;
