// Anyone can write into a container what its asset entry says.

#include "container/asset_entry.h"
#include "container/crypto_copy_handler.h"

#include "support/log.h"

#include <boost/property_tree/ptree.hpp>

// Input that parses as an asset entry goes on to the handler, which looks for a password in it;
// any other input ends at the parser.
extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    // Log and key are set up once, with the first input.
    static Daxel::CryptoSyncCopyHandler const handler = [] {
        Daxel::Log::init();
        Daxel::CryptoSyncCopyHandler made;
        made.setAssetKey("me", 1, "key", L"");
        return made;
    }();
    boost::property_tree::ptree entry;
    if (Daxel::parseAssetEntry({data, data + size}, entry))
        handler.getPasswordFromMeta(entry);
    return 0;
}
