/*
 * Builds BinHex texts with a small Python script and checks that the toolkit restores their
 * content. Each text holds one file called "name", whose header, data and second part carry a
 * check sum of their own. Damage to the data shows when the file is extracted, damage to the
 * header already when it is opened.
 */
#include "formats/packed_files.h"

namespace {

class BinHexFiles : public PackedFiles {
protected:
    // As python's binascii and the published format have it, without the tool's own first line.
    std::string binHexOf(std::string const& content)
    {
        writeFile(folder / "content", content);
        // A run of more than 3 equal bytes becomes the byte, 90 and the count, at most 255; a 90
        // in the data is written as 90 00. So 300 bytes of 90 give 90 00 90 FF 90 00 90 2D, for
        // 255 and 45. The bits are then filled up with zeros to a multiple of 6, one character for
        // each 6.
        writeFile(folder / "encode.py", R"(import binascii, struct
data = open('content', 'rb').read()
def with_sum(part):
    return part + struct.pack('>H', binascii.crc_hqx(part, 0))
header = bytes([4]) + b'name' + b'\0' + b'TEXTttxt' + struct.pack('>HLL', 0, len(data), 5)
whole = with_sum(header) + with_sum(data) + with_sum(b'other')
runs = b''
i = 0
while i < len(whole):
    n = 1
    while i + n < len(whole) and whole[i + n] == whole[i] and n < 255: n += 1
    byte = whole[i:i + 1]
    runs += (b'\x90\x00' if byte == b'\x90' else byte)
    if n > 3: runs += b'\x90' + bytes([n])
    else: n = 1
    i += n
alphabet = '!"#$%&\'()*+,-012345689@ABCDEFGHIJKLMNPQRSTUVXYZ[`abcdefhijklmpqr'
bits = ''.join(f'{b:08b}' for b in runs)
bits += '0' * (-len(bits) % 6)
text = ':' + ''.join(alphabet[int(bits[i:i + 6], 2)] for i in range(0, len(bits), 6)) + ':'
print('From: somebody\n\n(This file must be converted with BinHex 4.0)\n')
for i in range(0, len(text), 64): print(text[i:i + 64])
)");
        return run("/usr/bin/python3 encode.py");
    }
};

TEST_F(BinHexFiles, OpenWithTheirRunsExpanded)
{
    // These cover no data at all, runs longer than one count can hold, and runs of the marker byte
    // itself with another byte behind them.
    for (std::string const& content :
         {std::string(), noise, std::string(100'000, 'a'), std::string(300, '\x90') + "b", text}) {
        writeFile(folder / "file.hqx", binHexOf(content));
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential})
            EXPECT_EQ(difference(extract("file.hqx", ZU_ARCHIVE_BINHEX, flags), {{"name", content}}), "")
                << content.size() << ' ' << flags;
    }
}

TEST_F(BinHexFiles, ThatAreDamagedAreNotExtracted)
{
    std::string const whole = binHexOf(noise);
    std::string changed = whole;
    char& character = changed[changed.size() / 2];
    // The new character is in the alphabet and differs from the old one, so only the check sum can
    // give the change away.
    character = character == '!' ? '"' : '!';
    for (std::string const& data : {changed, whole.substr(0, whole.size() / 2)}) {
        writeFile(folder / "file.hqx", data);
        EXPECT_TRUE(extract("file.hqx", ZU_ARCHIVE_BINHEX).empty());
        EXPECT_EQ(log->failures["name"], ZuStatus::wrongCheckValue);
    }
    // A header with a wrong checksum, or cut short, makes the file no archive.
    changed = whole;
    // The first four characters behind the colon hold the length of the name and its first two
    // letters; this changes the fourth.
    changed[changed.find("\n:") + 5] ^= 1;
    // The last text keeps eight characters behind the colon, which are 6 of the header's 26 bytes.
    for (std::string const& data : {changed, std::string("no mark"), whole.substr(0, whole.find("\n:") + 10)}) {
        writeFile(folder / "file.hqx", data);
        EXPECT_THROW(open("file.hqx", ZU_ARCHIVE_BINHEX), ZuException);
    }
}

} // namespace
