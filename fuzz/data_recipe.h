// For encoders the fuzzer's bytes are a recipe for the data, which get long enough to move a window: copies from any
// distance, runs and noise.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

inline std::vector<std::uint8_t> followRecipe(std::span<std::uint8_t const> recipe, std::size_t mostData)
{
    std::vector<std::uint8_t> data;
    std::uint32_t noise = 1;
    for (; recipe.size() >= 5 && data.size() < mostData; recipe = recipe.subspan(5)) {
        std::size_t const length = recipe[1] | recipe[2] << 8;
        std::size_t const distance = 1 + (recipe[3] | recipe[4] << 8);
        for (std::size_t i = 0; i < length; ++i) {
            noise = noise * 1'664'525 + 1'013'904'223;
            bool const isCopy = recipe[0] % 2 == 0 && distance <= data.size();
            data.push_back(isCopy ? data[data.size() - distance] : (noise >> 24) & recipe[3]);
        }
        data.push_back(recipe[0]);
    }
    return data;
}
