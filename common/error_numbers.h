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
constexpr unsigned long kErrorModuleNotFound = 126;
constexpr unsigned long kErrorProcedureNotFound = 127;
constexpr unsigned long kErrorDirNotEmpty = 145;
constexpr unsigned long kErrorTooManyThreads = 155;
constexpr unsigned long kErrorPipeNotConnected = 233;
constexpr unsigned long kErrorMoreData = 234; // The buffer for a result is too small.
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
