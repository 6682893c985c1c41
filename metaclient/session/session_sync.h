#pragma once

namespace DaxelMeta {

// Uploads what has changed here, then reads everything again if something has changed elsewhere, or if told to.
//
// Does without the reading when the service's change counter shows only this client's own changes. A password changed
// elsewhere logs the session out: see postSyncDidPasswordChange.
void sync(bool force);

} // namespace DaxelMeta
