// Times come out of certificates and time-stamps. What both this reader and OpenSSL's accept has to be the same time.

#include <Brimcore/foundation/date.h>

#include <openssl/asn1.h>

#include <cstdlib>
#include <memory>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    if (size == 0)
        return 0;
    int const type = input[0] & 1 ? V_ASN1_UTCTIME : V_ASN1_GENERALIZEDTIME;
    std::unique_ptr<ASN1_STRING, void (*)(ASN1_STRING*)> const time(ASN1_STRING_type_new(type), ASN1_STRING_free);
    ASN1_STRING_set(time.get(), input + 1, static_cast<int>(size - 1));

    ZuDate const date = ZuDate::convertASN1ToZuDate(time.get());
    std::tm fields;
    if (date != ZuDate() && ASN1_TIME_to_tm(time.get(), &fields) == 1 && ::timegm(&fields) != date.getStdTime64())
        std::abort();
    return 0;
}
