// What the metadata service answers, read as a record of each kind and stored by the host.

#include "log.h"
#include "session/session.h"
#include "settings.h"

#include <cstdlib>

using namespace DaxelMeta;

namespace {

template <class T>
void readAs(Json::Value const& answer)
{
    T record;
    try {
        if (!record.update(answer))
            return;
    } catch (std::exception const&) { // an error answer, or a member of another type
        return;
    }
    std::string const stored = record.toJSON(false);
    T restored;
    if (!restored.restore(stored) || restored.toJSON(false) != stored)
        std::abort();
    record.copyUpdate(restored);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    dmLogLevel = 0;
    std::string const text(reinterpret_cast<char const*>(data), size);
    maskSecrets(text);
    Json::Value answer;
    if (!parse(text, answer))
        return 0;
    readAs<Device>(answer);
    readAs<Etag>(answer);
    readAs<Sproxy>(answer);
    readAs<User>(answer);
    readAs<PID>(answer);
    readAs<SID>(answer);
    readAs<Asset>(answer);
    readAs<AssetRight>(answer);
    readAs<AssetKey>(answer);
    readAs<AssetFeature>(answer);
    readAs<AppData>(answer);
    return 0;
}
