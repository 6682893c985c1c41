/*
 * Writes the text that names an asset to others, and matches a feature's scope against the
 * configured ones.
 */
#include "records/asset_records.h"

#include "json.h"
#include "settings.h"
#include "text_coding.h"

#include <algorithm>

namespace DaxelMeta {

std::string Asset::asAKF() const
{
    Json::Value akf;
    akf["asset"] = urn;
    akf["version"] = 2;
    return compactText(akf);
}

bool AssetFeature::appliesToMe() const
{
    if (scope.empty())
        return true;
    std::vector<std::string> concerned;
    splitScopes(scope, concerned);
    // With no scopes configured, a feature that names one doesn't apply.
    return std::ranges::find_first_of(concerned, scopes) != concerned.end();
}

} // namespace DaxelMeta
