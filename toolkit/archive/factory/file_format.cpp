/*
 * Finds the format of an archive from its content, with the extension of its name as a hint. The
 * public functions run a FileFormat and copy its findings out: getFormat opens the file if it gets
 * no stream, and detect tries the tests for ZIP, header signatures and text encodings in an order
 * that the hint picks, until one answers. The tests share stream_ and the start of the file cached
 * in header_, and they leave the stream anywhere, so a new test has to seek for itself.
 * ZU_ARCHIVE_DETECT means that nothing was found.
 */
#include "archive/factory/file_format.h"

#include "archive/factory/tar_check_sum.h"
#include "foundation/files/file_stream.h"
#include "foundation/values/signature_search.h"
#include "zip/records/central_dir_end.h"

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/text_encoding.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr unsigned int headerSize = 2048;
constexpr std::string_view openPgpArmor = "-----BEGIN PGP MESSAGE-----";

// Extensions are in lower case and without a leading dot, the form that getFormatByExtend
// compares. Rows of two parts, such as tar.bz2, match only when that function is called directly,
// since typeByName passes what follows the last dot. The type of exe is just a hint for detect,
// which never answers with it.
constexpr struct {
    std::wstring_view extension;
    ZU_ARCHIVE_TYPE type;
} extensions[] = {
    {L"7z", ZU_ARCHIVE_7Z},         {L"arj", ZU_ARCHIVE_ARJ},          {L"bz", ZU_ARCHIVE_BZIP2},
    {L"bz2", ZU_ARCHIVE_BZIP2},     {L"cab", ZU_ARCHIVE_CAB},          {L"cdr", ZU_ARCHIVE_ISO},
    {L"ear", ZU_ARCHIVE_ZIP},       {L"exe", ZU_ARCHIVE_PROGRAM},      {L"gpg", ZU_ARCHIVE_OPENPGP},
    {L"gz", ZU_ARCHIVE_GZIP},       {L"hqx", ZU_ARCHIVE_BINHEX},       {L"img", ZU_ARCHIVE_ISO},
    {L"iso", ZU_ARCHIVE_ISO},       {L"jar", ZU_ARCHIVE_ZIP},          {L"lha", ZU_ARCHIVE_LHA},
    {L"lzh", ZU_ARCHIVE_LHA},       {L"pgp", ZU_ARCHIVE_OPENPGP},      {L"rar", ZU_ARCHIVE_RAR},
    {L"tar", ZU_ARCHIVE_TAR},       {L"tar.bz", ZU_ARCHIVE_TAR_BZIP2}, {L"tar.bz2", ZU_ARCHIVE_TAR_BZIP2},
    {L"tbz", ZU_ARCHIVE_TAR_BZIP2}, {L"tgz", ZU_ARCHIVE_TAR_GZIP},     {L"uue", ZU_ARCHIVE_UU},
    {L"war", ZU_ARCHIVE_ZIP},       {L"xxe", ZU_ARCHIVE_XX},           {L"z", ZU_ARCHIVE_COMPRESS},
    {L"zip", ZU_ARCHIVE_ZIP},       {L"zipx", ZU_ARCHIVE_ZIP},
};

bool endsWithAny(ZuString const& name, std::initializer_list<wchar_t const*> ends)
{
    return std::ranges::any_of(ends, [&](wchar_t const* end) { return name.endsWith(end); });
}

// A test that can't read what it wants has found nothing.
template <class Test>
ZU_ARCHIVE_TYPE guarded(Test const& test)
try {
    return test();
} catch (ZuException const&) {
    // Only ZuException is taken for a miss; anything else, such as std::bad_alloc, goes on to the
    // caller.
    return ZU_ARCHIVE_DETECT;
}

} // namespace

ZU_ARCHIVE_TYPE zuDetectArchiveFile(ZuSession* session, wchar_t const* path, ZuStream* stream)
{
    return zuDetectArchiveFileEx2(session, path, stream, nullptr, nullptr, nullptr, nullptr);
}

ZU_ARCHIVE_TYPE zuDetectArchiveFileEx(ZuSession* session, wchar_t const* path, ZuStream* stream,
                                      unsigned int* archiveInfo)
{
    return zuDetectArchiveFileEx2(session, path, stream, archiveInfo, nullptr, nullptr, nullptr);
}

ZU_ARCHIVE_TYPE zuDetectArchiveFileEx2(ZuSession*, wchar_t const* path, ZuStream* stream, unsigned int* archiveInfo,
                                       ZU_ENCRYPT_METHOD* encryptMethod, unsigned int* keyBits,
                                       unsigned int* encryptFlags)
{
    FileFormat format;
    // Asking for archiveInfo is what turns the details on. The encryption values are read from the
    // ZIP directory only then, so a caller who wants them has to pass archiveInfo as well. The
    // length of -1 becomes the largest unsigned number and leaves the end of the path to its
    // terminator.
    ZU_ARCHIVE_TYPE const type = format.getFormat(archiveInfo != nullptr, path, -1, stream);
    if (archiveInfo)
        *archiveInfo = format.archiveInfo;
    if (encryptMethod)
        *encryptMethod = format.encryptAlgorithm;
    if (keyBits)
        *keyBits = format.encryptBitLength;
    if (encryptFlags)
        *encryptFlags = format.encryptFlags;
    return type;
}

ZU_ARCHIVE_TYPE zuDetectArchiveFileExt(wchar_t const* path)
{
    return FileFormat::getFormatByExtension(path, -1);
}

ZU_ARCHIVE_TYPE FileFormat::getFormatByExtend(wchar_t const* extension)
{
    if (!extension)
        return ZU_ARCHIVE_DETECT;
    // All leading dots are skipped, so .ZIP, ZIP and zip find the same row.
    ZuString lower = extension + std::wcsspn(extension, L".");
    lower.toLower();
    auto const known = std::ranges::find_if(extensions, [&](auto const& row) { return row.extension == lower.view(); });
    return known == std::end(extensions) ? ZU_ARCHIVE_DETECT : known->type;
}

namespace {

ZU_ARCHIVE_TYPE typeByName(std::wstring_view path)
{
    // Without a separator find_last_of gives npos, and npos + 1 is 0: the whole path is the name.
    // The dot is looked for in the name alone, so v1.2/readme has no extension.
    std::wstring_view const name = path.substr(path.find_last_of(L"/\\") + 1);
    std::size_t const dot = name.rfind(L'.');
    if (dot == name.npos)
        return ZU_ARCHIVE_DETECT;
    return FileFormat::getFormatByExtend(ZuString(name.substr(dot + 1)).str());
}

} // namespace

ZU_ARCHIVE_TYPE FileFormat::getFormatByExtension(wchar_t const* path, unsigned int length)
{
    if (!path)
        return ZU_ARCHIVE_DETECT;
    ZU_ARCHIVE_TYPE const type = typeByName({path, wcsnlen(path, length)});
    // That a file is a program says nothing about an archive in it, and no content is looked at
    // here.
    return type == ZU_ARCHIVE_PROGRAM ? ZU_ARCHIVE_DETECT : type;
}

ZU_ARCHIVE_TYPE FileFormat::getFormat(bool details, wchar_t const* path, unsigned int length, ZuStream* stream)
{
    std::wstring_view const name = path ? std::wstring_view(path, wcsnlen(path, length)) : L"";
    ZU_ARCHIVE_TYPE const byName = typeByName(name);
    stream_ = stream;
    if (!stream_ && !name.empty()) {
        unsigned int status = 0;
        stream_ = FileStream::create(ZuString(name), ZuFileAccess::read, 1, ZuFileDisposition::openExisting, &status,
                                     nullptr, 0);
        if (!stream_)
            return byName == ZU_ARCHIVE_PROGRAM ? ZU_ARCHIVE_DETECT : byName;
    }
    if (!stream_)
        return ZU_ARCHIVE_DETECT;

    // A caller's stream is read on from where it stood.
    unsigned long long position = 0;
    // guarded deals in archive types, so ZU_ARCHIVE_ZIP merely stands for yes here. A stream that
    // can't tell its position or can't seek is not put back.
    bool const goesBack =
        stream && guarded([&] {
                      position = stream_->tell();
                      return (stream_->getStat(nullptr) & ZuStreamState::canSeek) ? ZU_ARCHIVE_ZIP : ZU_ARCHIVE_DETECT;
                  }) == ZU_ARCHIVE_ZIP;
    ZU_ARCHIVE_TYPE type = guarded([&] { return detect(details, byName); });
    if (goesBack) {
        // If the stream fails to return to its position, the type found is given up and the answer
        // becomes ZU_ARCHIVE_DETECT.
        type = guarded([&] {
            stream_->seek(position, ZU_SEEK_BEGIN);
            return type;
        });
    }
    ZuString lower(name);
    lower.toLower();
    // The signature shows just the compression, and the name tells of the tar inside: gzip content
    // in backup.tar.gz becomes ZU_ARCHIVE_TAR_GZIP.
    if (type == ZU_ARCHIVE_GZIP && endsWithAny(lower, {L".tgz", L".tar.gz"}))
        return ZU_ARCHIVE_TAR_GZIP;
    if (type == ZU_ARCHIVE_BZIP2 && endsWithAny(lower, {L".tbz", L".tar.bz", L".tar.bz2"}))
        return ZU_ARCHIVE_TAR_BZIP2;
    return type;
}

ZU_ARCHIVE_TYPE FileFormat::detect(bool details, ZU_ARCHIVE_TYPE byName)
{
    auto const zip = [&] { return checkZip(details); };
    auto const header = [&] { return checkHeader(); };
    auto const encoding = [&] { return checkEncoding(byName); };
    auto const first = [](auto const&... tests) {
        ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_DETECT;
        // The fold over || runs the tests from left to right and stops at the first one that finds
        // something.
        static_cast<void>((((type = guarded(tests)) != ZU_ARCHIVE_DETECT) || ...));
        return type;
    };
    // The test that the name suggests comes first: some contents pass for more than one format.
    switch (byName) {
    case ZU_ARCHIVE_ZIP:
    case ZU_ARCHIVE_ZIP_LOCAL:
        return first(zip, header, encoding);
    case ZU_ARCHIVE_UU:
    case ZU_ARCHIVE_XX:
    case ZU_ARCHIVE_BINHEX:
        return first(encoding, header, zip);
    case ZU_ARCHIVE_OPENPGP:
        return first([&] { return checkPGP(); }, header, zip, encoding);
    case ZU_ARCHIVE_PROGRAM:
        return first([&] { return checkCab(); }, header, zip, encoding);
    default:
        return first(header, zip, encoding);
    }
}

// Reads the start of the file once; later calls find header_ allocated and don't move the stream.
// As getFormat doesn't clear the buffer, an object serves one stream only. A short file makes
// headerLength_ smaller than 2048, and the tests must go by that length.
void FileFormat::readHeader()
{
    if (header_.size() != 0)
        return;
    header_.allocate(headerSize, true);
    stream_->seek(0, ZU_SEEK_BEGIN);
    headerLength_ = readFully(stream_, header_, headerSize);
}

ZU_ARCHIVE_TYPE FileFormat::checkZip(bool details)
{
    ZipCentralDirEnd end;
    auto const hasEnd = [&](bool load) {
        return guarded([&] { return end.read(stream_, load) ? ZU_ARCHIVE_ZIP : ZU_ARCHIVE_DETECT; }) == ZU_ARCHIVE_ZIP;
    };
    // The second try, without loading, is for callers who want only the type; the details below
    // need the loaded record.
    bool const found = hasEnd(true) || (!details && hasEnd(false));
    // End records with headers behind them belong to an archive inside this one.
    if (found && !end.isFollowedByHeaders()) {
        if (details) {
            unsigned int const version = end.getVersionToExtract();
            archiveInfo = version;
            if ((version & 0xFF) > newestZipVersion)
                archiveInfo |= ZuZipInfo::tooNew;
            if (end.getSegment() != 0)
                archiveInfo |= ZuZipInfo::segmented;
            encryptAlgorithm = static_cast<ZU_ENCRYPT_METHOD>(end.getEncryptMethod(&encryptBitLength, &encryptFlags));
            if (encryptAlgorithm != ZU_ENCRYPT_NONE)
                archiveInfo |= ZuZipInfo::encryptedDirectory;
        }
        return ZU_ARCHIVE_ZIP;
    }
    constexpr unsigned int splitMark = 0x08074b50;
    constexpr unsigned int localHeader = 0x04034b50;
    readHeader();
    auto const find = [&](unsigned int signature) {
        return BufferUtil::findSignature(header_.bytes(), headerLength_, signature, true);
    };
    // A mark at 0 with a local header at 4 is a split archive. A header at 0 with the mark at 60
    // is an ordinary entry and its descriptor, which gives ZU_ARCHIVE_ZIP_LOCAL: entries, but no
    // end record that counts.
    unsigned char const* const mark = find(splitMark);
    unsigned char const* const header = find(localHeader);
    // The mark of a split archive stands at its start; behind an entry the same bytes begin a descriptor.
    if (mark && (!header || mark < header))
        return ZU_ARCHIVE_ZIP;
    return header ? ZU_ARCHIVE_ZIP_LOCAL : ZU_ARCHIVE_DETECT;
}

ZU_ARCHIVE_TYPE FileFormat::checkHeader()
{
    readHeader();
    using namespace std::string_view_literals;
    std::string_view const bytes(reinterpret_cast<char const*>(header_.bytes()), headerLength_);
    auto const isOneOf = [](std::string_view text, std::initializer_list<std::string_view> all) {
        return std::ranges::find(all, text) != all.end();
    };
    if (bytes.size() < 3)
        return checkVolume();
    if (bytes.starts_with("\x60\xEA"sv))
        return ZU_ARCHIVE_ARJ;
    if (bytes.starts_with("\x1F\x8B"sv)) {
        // The name of the packed file, where there is one.
        std::string_view name = bytes.substr(std::min<std::size_t>(bytes.size(), 10));
        name = name.substr(0, name.find('\0'));
        // The fixed part of a gzip header is 10 bytes long, and the name is looked for behind it.
        // A name of a.tar has the 5 characters needed and gives ZU_ARCHIVE_TAR_GZIP, while a bare
        // .tar is taken for plain gzip.
        bool const tar = name.size() >= 5 && strncasecmp(name.data() + name.size() - 4, ".tar", 4) == 0;
        return tar ? ZU_ARCHIVE_TAR_GZIP : ZU_ARCHIVE_GZIP;
    }
    if (bytes.starts_with("\x1F\x9D"sv))
        return ZU_ARCHIVE_COMPRESS;
    if (bytes.size() >= 5 && bytes.starts_with("BZ") && bytes[3] >= '1' && bytes[3] <= '9')
        return ZU_ARCHIVE_BZIP2;
    if (bytes.size() >= 6 && bytes.starts_with("Rar!\x1A"))
        return ZU_ARCHIVE_RAR;
    if (bytes.size() >= 7 && bytes.starts_with("7z\xBC\xAF\x27\x1C"))
        return ZU_ARCHIVE_7Z;
    // The method stands in bytes 2 to 6: for -lh5- these are -l, then h5, then the closing dash.
    if (bytes.size() >= 8 && bytes.substr(2, 2) == "-l" && bytes[6] == '-' &&
        isOneOf(bytes.substr(4, 2), {"h0", "h1", "h2", "h3", "h4", "h5", "h6", "h7", "h8", "hd", "zs", "z4"}))
        return ZU_ARCHIVE_LHA;
    if (bytes.size() >= 41 && bytes.starts_with("MSCF"))
        return ZU_ARCHIVE_CAB;
    // Text that was copied and pasted often begins with empty lines.
    std::size_t const textStart = std::min(bytes.find_first_not_of(" \t\r\n"), bytes.size());
    // In a header of blanks alone the search gives npos, which min turns into the size, so substr
    // returns an empty text and doesn't throw.
    if (bytes.substr(textStart).starts_with(openPgpArmor))
        return ZU_ARCHIVE_OPENPGP;
    if (bytes.size() >= tarBlockSize && isTarHeader(header_.span().first<tarBlockSize>()))
        return ZU_ARCHIVE_TAR;
    // An archive without entries is its two closing blocks, which most programs fill up to a record.
    constexpr std::size_t closingBlocks = 2 * tarBlockSize, record = 20 * tarBlockSize;
    // Zeros in the header alone prove nothing, as a disc image may begin with them too. So the
    // whole content must have the right size: 1024 or 10240 bytes with blocks of 512.
    if (bytes.find_first_not_of('\0') == bytes.npos && (isZeros(closingBlocks) || isZeros(record)))
        return ZU_ARCHIVE_TAR;
    return checkVolume();
}

// Whether the whole content is so many zeros.
bool FileFormat::isZeros(std::size_t size)
{
    // One byte more than wanted is read. With exactly 1024 zeros the read returns 1024, and the
    // last x stays as the first character that isn't zero, at 1024; a longer file returns 1025 and
    // fails.
    std::string content(size + 1, 'x');
    stream_->seek(0, ZU_SEEK_BEGIN);
    return readFully(stream_, content.data(), content.size()) == size && content.find_first_not_of('\0') == size;
}

ZU_ARCHIVE_TYPE FileFormat::checkVolume()
{
    using namespace std::string_view_literals;
    // Enough for the farthest mark, four characters at 0x9801. With sectors of 2048 bytes, 0x8000
    // is the start of sector 16 and 0x9800 that of sector 19. A shorter file can still pass by its
    // mark at 0x400, which is tested without isDisc.
    constexpr unsigned int volumeSize = 0x9900;
    ZuBuffer volume;
    volume.allocate(volumeSize, true);
    stream_->seek(0, ZU_SEEK_BEGIN);
    bool const isDisc = readFully(stream_, volume, volumeSize) == volumeSize;
    auto const holds = [&](std::size_t at, std::string_view text) {
        return std::memcmp(volume.bytes() + at, text.data(), text.size()) == 0;
    };
    if (isDisc && holds(0x8008, "CDROM"))
        return ZU_ARCHIVE_HFS;
    // Mostly a disc has the older directory, too.
    if (isDisc && holds(0x8001, "CD001"))
        return holds(0x9801, "NSR0") || holds(0x9801, "BEA0") ? ZU_ARCHIVE_UDF : ZU_ARCHIVE_ISO;
    if (isDisc && holds(0x8001, "BEA01"))
        return ZU_ARCHIVE_UDF;
    // HFS+, without and with case in its names, each with its version.
    return holds(0x400, "H+\0\4"sv) || holds(0x400, "HX\0\5"sv) ? ZU_ARCHIVE_HFS : ZU_ARCHIVE_DETECT;
}

ZU_ARCHIVE_TYPE FileFormat::checkEncoding(ZU_ARCHIVE_TYPE hint)
{
    constexpr int linesToLookAt = 50;
    constexpr std::string_view binHexMark = "(This file must be converted with BinHex 4.0)";
    constexpr unsigned int skipEmptyLines = 2;
    stream_->seek(0, ZU_SEEK_BEGIN);
    ZuPtr<ZuStream> const lines = zuCreateLineStream(stream_, skipEmptyLines);
    for (int i = 0; i < linesToLookAt; ++i) {
        char buffer[1024] = {};
        std::string_view const line(buffer, lines->read(buffer, sizeof buffer));
        // The file's name may be in any language.
        bool const hasName = line.starts_with("begin");
        // Taken as unsigned char, bytes from 0x80 up compare as such even where char is signed.
        auto const isNoText = [=](unsigned char c) { return (c >= 0x80 && !hasName) || c < 9; };
        if (line.empty() || std::ranges::any_of(line, isNoText))
            return ZU_ARCHIVE_DETECT;
        if (line.size() < 6)
            continue;
        if (hasName) {
            // From "begin 644 a.txt" the part " 644 a.txt" is left, and begin-base64 loses 7 more
            // characters to get there. A line that starts with "beginning" has no space at this
            // place and ends the test.
            std::string_view rest = line.substr(5);
            if (rest.starts_with("-base64"))
                rest.remove_prefix(7);
            if (!rest.starts_with(' '))
                return ZU_ARCHIVE_DETECT;
            if (rest.size() > 1)
                return checkEncodedBody(lines, hint);
        }
        if (line.starts_with(binHexMark) || line.ends_with(binHexMark))
            return ZU_ARCHIVE_BINHEX;
    }
    return ZU_ARCHIVE_DETECT;
}

// Reads on until one character decides, without the line limit of checkEncoding. A capital M
// leaves it open, # (0x23) means UU and h means XX. The hint counts only when nothing in the body
// has decided.
ZU_ARCHIVE_TYPE FileFormat::checkEncodedBody(ZuStream* lines, ZU_ARCHIVE_TYPE hint)
{
    char buffer[1024];
    while (unsigned int const length = lines->read(buffer, sizeof buffer)) {
        for (char const c : std::string_view(buffer, length)) {
            // The two alphabets share digits and capitals; each has characters that the other lacks.
            if ((c >= 0x21 && c <= 0x2A) || c == 0x2C || c == 0x2E || c == 0x2F || (c >= 0x3A && c <= 0x40) ||
                (c >= 0x5B && c <= 0x60))
                return ZU_ARCHIVE_UU;
            if (c >= 'a' && c <= 'z')
                return ZU_ARCHIVE_XX;
        }
    }
    return hint == ZU_ARCHIVE_UU || hint == ZU_ARCHIVE_XX ? hint : ZU_ARCHIVE_DETECT;
}

ZU_ARCHIVE_TYPE FileFormat::checkPGP()
{
    // Half of all other files would pass, but not many of this name. Armored messages tell by themselves what they are.
    readHeader();
    // A first byte of 0x85 has its top bit set and passes. The dash of an armored message, 0x2D,
    // doesn't, and detect goes on to checkHeader, which knows the armor.
    return headerLength_ >= 8 && (header_.bytes()[0] & 0x80) ? ZU_ARCHIVE_OPENPGP : ZU_ARCHIVE_DETECT;
}

ZU_ARCHIVE_TYPE FileFormat::checkCab()
{
    constexpr unsigned int programSize = 0x5000;
    constexpr unsigned int searched = 65536;
    readHeader();
    std::string_view const bytes(reinterpret_cast<char const*>(header_.bytes()), headerLength_);
    if (bytes.starts_with("MSCF"))
        return ZU_ARCHIVE_CAB;
    if (!bytes.starts_with("MZ"))
        return ZU_ARCHIVE_DETECT;
    // The search covers 0x5000 up to 0x15000. A program that can't be searched there gets no
    // answer, and detect goes on with its other tests.
    if (stream_->seek(programSize, ZU_SEEK_BEGIN) != programSize)
        return ZU_ARCHIVE_DETECT;
    std::string program(searched, 0);
    // Cut to what was read: the string was filled with zeros, and an MSCF at the very end of the
    // file would otherwise find its reserved field in them.
    program.resize(readFully(stream_, program.data(), searched));
    // The signature comes with a reserved field of zeros.
    return program.find(std::string("MSCF\0\0\0\0", 8)) != program.npos ? ZU_ARCHIVE_CAB : ZU_ARCHIVE_DETECT;
}
