#pragma once

namespace DaxelMeta {

// Each record class under its name, with its fields as properties, and its list class.
void registerDMClasses();

} // namespace DaxelMeta
