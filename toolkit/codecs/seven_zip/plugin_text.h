// Texts of the plug-in, which keeps them in units of 16 bits wherever it can.

#pragma once

#include <string>
#include <string_view>

// As the toolkit has them: a character each, and bytes that are no text in its own form for those.
std::wstring wideFromPlugin(std::wstring_view text);
