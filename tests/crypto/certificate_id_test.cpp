/*
 * Checks how certificate IDs and signature records are turned into bytes and back, and how an ID
 * is compared with an issuer and a serial number. The tests get their bytes through save(), which
 * sizes a buffer with sizeMax, fills it, and expects a refusal when one byte is missing. What it
 * returns is compared with fixed bytes or loaded again, whole and cut short.
 */
#include "crypto/certificates/signature_method_record.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

unsigned char const* bytesOf(std::string const& text)
{
    return reinterpret_cast<unsigned char const*>(text.data());
}

CertificateID idOf(std::string const& issuer, std::string const& serial)
{
    CertificateID id;
    id.setIssuer(bytesOf(issuer), issuer.size());
    id.setSerial(bytesOf(serial), serial.size());
    return id;
}

std::string save(ZuPersistMemory const& object, unsigned int form)
{
    std::string record(object.sizeMax(form), 0);
    EXPECT_EQ(object.save(record.data(), record.size(), form), record.size());
    EXPECT_EQ(statusOf([&] { object.save(record.data(), record.size() - 1, form); }), 104);
    return record;
}

TEST(CertificateID, IsSavedInBothForms)
{
    CertificateID const id = idOf("iss", "no");
    // Form 0 has 32-bit numbers: twice 17, which is 21 - 4, then each part behind its length.
    EXPECT_EQ(hexOf({bytesOf(save(id, 0)), 21}), "1100000011000000030000006973730200000"
                                                 "06e6f");
    // Form 1 has just the parts behind 16-bit lengths: 2 + 3 + 2 + 2 = 9 bytes.
    EXPECT_EQ(hexOf({bytesOf(save(id, 1)), 9}), "030069737302006e6f");
    for (unsigned int const form : {0, 1}) {
        std::string const record = save(id, form);
        CertificateID loaded;
        EXPECT_EQ(loaded.load(record.data(), record.size(), form), record.size());
        EXPECT_TRUE(loaded.isEqual(id.getIssuer(), 3, id.getSerial(), 2));
        for (std::size_t size = 1; size < record.size(); ++size)
            EXPECT_EQ(statusOf([&] { CertificateID().load(record.data(), size, form); }), 104) << size;
    }
    // 16 bits count up to 65535, so this issuer is one byte too long for form 1.
    EXPECT_EQ(statusOf([] { save(idOf(std::string(65536, 'i'), "s"), 1); }), 104);
}

// The low byte comes first, so a sign byte is a 00 at the end, behind a byte of 80 or more. Stored
// 83 00 matches a given 83, but 03 00 doesn't match 03, and a sign byte that only the given number
// has isn't forgiven.
constexpr struct {
    char const *stored, *given;
    bool equal;
} serialCases[] = {
    {"01028300", "010283", true},  {"01028300", "01028300", true}, {"010283", "010283", true},
    {"01020300", "010203", false}, {"010283", "01028300", false},  {"01028300", "", false},
};

TEST(CertificateID, FindsSerialNumbersWithoutTheirSign)
{
    for (auto const& c : serialCases) {
        std::string const given = bytesOfHex(c.given);
        EXPECT_EQ(idOf("i", bytesOfHex(c.stored)).isEqual(bytesOf("i"), 1, bytesOf(given), given.size()), c.equal)
            << c.stored << " and " << c.given;
    }
}

TEST(SignatureRecord, IsReadBack)
{
    CAVMethod method;
    method.version = 2;
    method.signer = idOf(std::string(20, 'i'), std::string(8, 's'));
    method.data.assign(std::string(128, 'd').data(), 128);
    std::string record = save(method, 0);
    EXPECT_EQ(record.size(), 168);
    CAVMethod loaded;
    EXPECT_EQ(loaded.load(record.data(), record.size(), 0), 168);
    EXPECT_EQ(save(loaded, 0), record);

    CAVMethod unsigned_;
    EXPECT_EQ(unsigned_.load(record.data(), 38, 0), 38) << "some end behind the signer";
    EXPECT_EQ(unsigned_.data.size(), 0);
    // The data may be missing altogether, as above, but not cut short by one byte.
    EXPECT_EQ(statusOf([&] { unsigned_.load(record.data(), 167, 0); }), 104);
    record[0] = 3;
    EXPECT_EQ(statusOf([&] { unsigned_.load(record.data(), record.size(), 0); }), 1111);
}

} // namespace
