// Every failure of the toolkit is one of these: a status to test, and for files the path and the system's own error.

#pragma once

#include <Brimcore/foundation/wide_string.h>

// The hundreds tell where a failure comes from: below 100 outcomes rather than faults, then general ones, streams,
// files, codecs, ciphers; from 1000 on archives in general and the single formats.
namespace ZuStatus {

// How the progress of an item ends that its writer has taken back.
inline constexpr unsigned int notKept = 3;
inline constexpr unsigned int cancelled = 4;
inline constexpr unsigned int notImplemented = 5;
inline constexpr unsigned int passwordNeeded = 6;
inline constexpr unsigned int certificateNeeded = 7;
inline constexpr unsigned int noPasswordListener = 8;
// As passwordNeeded, where a certificate would have done too.
inline constexpr unsigned int passwordOrCertificateNeeded = 9;
inline constexpr unsigned int noPasswordGiven = 11;
inline constexpr unsigned int wrongKindOfKey = 54;

inline constexpr unsigned int notSupported = 100;
inline constexpr unsigned int outOfMemory = 101;
inline constexpr unsigned int missingObject = 102;
inline constexpr unsigned int emptyObject = 103;
inline constexpr unsigned int invalidArgument = 104;
inline constexpr unsigned int wrongState = 105;
inline constexpr unsigned int textConversion = 107;
// Something other than a ZuException was thrown where only a status could be kept.
inline constexpr unsigned int foreignException = 109;

inline constexpr unsigned int notOpen = 201;
inline constexpr unsigned int shortWrite = 202;
inline constexpr unsigned int missingSegment = 203;
inline constexpr unsigned int writeTooLarge = 204;
inline constexpr unsigned int cannotSeek = 206;
inline constexpr unsigned int cannotRead = 207;
inline constexpr unsigned int cannotWrite = 208;
inline constexpr unsigned int cannotResize = 209;

inline constexpr unsigned int fileError = 300;
inline constexpr unsigned int alreadyExists = 301;
inline constexpr unsigned int fileNotFound = 302;
inline constexpr unsigned int folderNotFound = 303;
inline constexpr unsigned int writingFailed = 306;
inline constexpr unsigned int accessDenied = 307;
inline constexpr unsigned int readOnlyFileSystem = 309;
inline constexpr unsigned int diskFull = 310;   // also when the system has no more memory or open files to give
inline constexpr unsigned int openFailed = 311; // a device that could not be made, too
inline constexpr unsigned int linkNotMade = 312;
inline constexpr unsigned int pipeNotMade = 313;
inline constexpr unsigned int invalidRequest = 314;
inline constexpr unsigned int quotaExceeded = 315;
inline constexpr unsigned int tooManyLinks = 316;
inline constexpr unsigned int archiveFileChanged = 317;
inline constexpr unsigned int fileTooLarge = 318;
inline constexpr unsigned int socketNotMade = 319;
inline constexpr unsigned int timedOut = 323;
inline constexpr unsigned int pathIsFolder = 324;
inline constexpr unsigned int noConnection = 325;

inline constexpr unsigned int codecNotStarted = 401;
inline constexpr unsigned int codecFailed = 402;
inline constexpr unsigned int codecNotFinished = 403;
inline constexpr unsigned int damagedData = 404;
inline constexpr unsigned int truncatedData = 405;

inline constexpr unsigned int cipherFailed = 500;
inline constexpr unsigned int cipherNotStarted = 501;
inline constexpr unsigned int wrongPassword = 502;
inline constexpr unsigned int keyNotWrapped = 505;
inline constexpr unsigned int keyNotUnwrapped = 506;
inline constexpr unsigned int damagedDecryptionHeader = 507;
// While decrypting, mostly the wrong key.
inline constexpr unsigned int transformFailed = 508;
inline constexpr unsigned int unknownAlgorithm = 509;
inline constexpr unsigned int refusedInFips = 510;

inline constexpr unsigned int unsupportedFormat = 1001;
inline constexpr unsigned int wrongCheckValue = 1002;
inline constexpr unsigned int noOutput = 1003;
inline constexpr unsigned int invalidTarget = 1005;
inline constexpr unsigned int itemNotFound = 1007;
inline constexpr unsigned int notAllowed = 1008;
inline constexpr unsigned int directoryNotLoaded = 1009;
inline constexpr unsigned int missingName = 1010;
inline constexpr unsigned int tooManyItems = 1011;
inline constexpr unsigned int emptyArchive = 1012;
inline constexpr unsigned int replacingFailed = 1013;
inline constexpr unsigned int damagedArchive = 1100;
inline constexpr unsigned int damagedLocalHeader = 1101;
inline constexpr unsigned int damagedDirectory = 1102;
inline constexpr unsigned int damagedDirectoryEnd = 1103;
inline constexpr unsigned int unknownMethod = 1106;
inline constexpr unsigned int notAuthentic = 1107;
inline constexpr unsigned int newerVersion = 1108;
inline constexpr unsigned int extraFieldsTooLarge = 1109;
inline constexpr unsigned int unknownSignatureRecord = 1111;
inline constexpr unsigned int missingData = 1112;
inline constexpr unsigned int maskedHeaders = 1113;
inline constexpr unsigned int unknownEncryptionRecord = 1114;
inline constexpr unsigned int damagedEncryptionRecord = 1115;
inline constexpr unsigned int unreadableStore = 1600;
inline constexpr unsigned int storeNotSaved = 1601;
// Without its end the entries behind an item can't be found.
inline constexpr unsigned int unknownEndOfData = 1118;
inline constexpr unsigned int notSigned = 1120;

} // namespace ZuStatus

// What the system's error numbers mean to the toolkit.
BRIMCORE_API unsigned int statusOfSystemError(int error);

// No std::exception: catch it by itself.
class BRIMCORE_API ZuException {
public:
    // A text that finds no memory is left out: the status must get through.
    explicit ZuException(unsigned int status, wchar_t const* text = nullptr) noexcept;
    ZuException(ZuException const&) = default;
    ZuException& operator=(ZuException const&) = default;
    virtual ~ZuException() = default;

    unsigned int getStatus() const { return status_; }
    // Null when none was given.
    wchar_t const* getText() const { return hasText_ ? text_.str() : nullptr; }

    // For hosts that throw it themselves: the toolkit leaves the position empty.
    void setSource(char const* file, long line) noexcept;
    wchar_t const* getSourceFile() const { return sourceFile_.str(); }
    long getSourceLine() const { return sourceLine_; }

protected:
    unsigned int status_;
    unsigned short hasText_ = 0;
    ZuString text_;

private:
    ZuString sourceFile_;
    long sourceLine_ = 0;
};

class BRIMCORE_API ZuFileException : public ZuException {
public:
    ZuFileException(unsigned int status, wchar_t const* fileName, unsigned int systemError);

    ZuString const& getFileName() const { return text_; }
    unsigned int getSystemError() const { return systemError_; }

private:
    unsigned int systemError_;
};
