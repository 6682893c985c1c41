#pragma once

namespace DaxelMeta {

// Makes the module's DaxelException and raises it for every one that leaves the client.
void registerExceptionClass();

} // namespace DaxelMeta
