/*
 * Converts an issuer name and a serial number to and from two length-prefixed layouts, and
 * compares the stored pair with a given one. Saving checks the room once, against sizeMax, because
 * the writer is never told how large the target is. Loading reads the same fields in the same
 * order.
 */
#include "crypto/certificates/certificate_id.h"

#include "foundation/values/record_fields.h"

#include <algorithm>

namespace {

constexpr unsigned int longForm = 0;
constexpr unsigned int shortForm = 1;

// The long form begins with the size of its rest, which stands there twice.
constexpr unsigned int longFormOverhead = 16;
// This is what follows the first of the two sizes: the second one and the sizes of both fields, 4
// bytes each.
constexpr unsigned int longFormRest = longFormOverhead - 4;
constexpr unsigned int shortFormOverhead = 4;

template <class Length>
void saveField(FieldWriter& writer, ZuBuffer const& field)
{
    // The cast cuts a larger size silently, so save has to rule that out beforehand.
    writer.put(static_cast<Length>(field.size()));
    writer.put(field.span());
}

template <class Length>
void loadField(FieldReader& reader, ZuBuffer& field)
{
    // A field of size zero leaves the old content in place.
    if (auto const bytes = reader.take(reader.take<Length>()); !bytes.empty())
        field.assign(bytes.data(), bytes.size());
}

void assign(ZuBuffer& field, unsigned char const* data, unsigned int size)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    field.assign(data, size);
}

} // namespace

unsigned int CertificateID::sizeMax(unsigned int form) const
{
    return issuer_.size() + serial_.size() + (form == longForm ? longFormOverhead : shortFormOverhead);
}

unsigned int CertificateID::load(void const* data, unsigned int size, unsigned int form)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
    FieldReader reader(data, size, ZuStatus::invalidArgument);
    if (form == longForm) {
        // Both copies of the total are skipped; the fields' own sizes decide what is read.
        reader.take(2 * sizeof(std::uint32_t));
        loadField<std::uint32_t>(reader, issuer_);
        loadField<std::uint32_t>(reader, serial_);
    } else if (form == shortForm) {
        loadField<std::uint16_t>(reader, issuer_);
        loadField<std::uint16_t>(reader, serial_);
    }
    return reader.used();
}

unsigned int CertificateID::save(void* data, unsigned int size, unsigned int form) const
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
    if (sizeMax(form) > size)
        throw ZuException(ZuStatus::invalidArgument);
    FieldWriter writer(data);
    if (form == longForm) {
        // An issuer of 100 bytes and a serial number of 8 give 120, in a record of 124.
        std::uint32_t const rest = issuer_.size() + serial_.size() + longFormRest;
        writer.put(rest);
        writer.put(rest);
        saveField<std::uint32_t>(writer, issuer_);
        saveField<std::uint32_t>(writer, serial_);
    } else if (form == shortForm) {
        // A size of 65537 would otherwise be written as 1.
        if (std::max(issuer_.size(), serial_.size()) > UINT16_MAX)
            throw ZuException(ZuStatus::invalidArgument);
        saveField<std::uint16_t>(writer, issuer_);
        saveField<std::uint16_t>(writer, serial_);
    }
    return writer.used();
}

bool CertificateID::isEqual(unsigned char const* issuer, unsigned int issuerSize, unsigned char const* serial,
                            unsigned int serialSize) const
{
    // An empty argument equals nothing, and ruling it out here lets the last byte be read below.
    if (issuerSize == 0 || serialSize == 0 || !std::ranges::equal(issuer_.span(), std::span(issuer, issuerSize)))
        return false;
    auto stored = serial_.span();
    bool const needsSign = serial[serialSize - 1] & 0x80;
    // A stored FF 00 matches a given FF, but 7F 00 doesn't match 7F, which needs no sign byte. The
    // sum is made in 64 bits so that it can't wrap to zero.
    if (stored.size() == serialSize + 1ULL && needsSign && stored.back() == 0)
        stored = stored.first(serialSize);
    return std::ranges::equal(stored, std::span(serial, serialSize));
}

void CertificateID::setIssuer(unsigned char const* data, unsigned int size)
{
    assign(issuer_, data, size);
}

void CertificateID::setSerial(unsigned char const* data, unsigned int size)
{
    assign(serial_, data, size);
}
