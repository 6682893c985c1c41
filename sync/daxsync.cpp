#include "daxsync.h"

#include "container/crypto_copy_handler.h"
#include "container/secret_string.h"
#include "engine/engine_log.h"
#include "engine/sync_pair.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>

using namespace Daxel;

namespace {

SyncPair& pairOf(daxsync_pair* handle)
{
    return *reinterpret_cast<SyncPair*>(handle);
}

// The one that daxsync_init has made.
CryptoSyncCopyHandler& handlerOf(SyncPair& pair)
{
    return static_cast<CryptoSyncCopyHandler&>(pair.copyHandler());
}

std::wstring optionalPath(char const* path)
{
    return path ? wideFromNative(path) : std::wstring();
}

// The host may be written in C. What fails is told in the log and by a notification, and no exception gets out.
template <class Action>
bool guarded(daxsync_pair* handle, Action const& action) noexcept
{
    SyncPair& pair = pairOf(handle);
    try {
        ProcessExit::Work const work;
        ProcessExit::interruptionPoint();
        action(pair);
        return true;
    } catch (std::exception const& error) {
        SYNCPAIR_ERROR("%s", error.what());
    } catch (...) {
        if (ProcessExit::hasBegun())
            return false;
        SYNCPAIR_ERROR("The thread was interrupted");
    }
    pair.putNotification(L"ERROR", L"STL exception, check logs");
    return false;
}

} // namespace

void daxsync_init(daxsync_pair** out)
{
    try {
        auto pair = std::make_unique<SyncPair>();
        pair->setSyncCopyHandler(new CryptoSyncCopyHandler);
        *out = reinterpret_cast<daxsync_pair*>(pair.release());
    } catch (std::exception const& error) {
        std::fprintf(stderr, "daxsync_init() %s\n", error.what());
    }
}

void daxsync_delete(daxsync_pair* pair)
{
    delete reinterpret_cast<SyncPair*>(pair);
}

void daxsync_set_state_path(daxsync_pair* pair, char const* folder)
{
    guarded(pair, [&](SyncPair& engine) { engine.setStatePath(wideFromNative(folder)); });
}

void daxsync_set_source_folder(daxsync_pair* pair, char const* folder)
{
    guarded(pair, [&](SyncPair& engine) {
        engine.setSourceFolder(wideFromNative(folder));
        handlerOf(engine).setInsideFolder(wideFromNative(folder));
    });
}

void daxsync_set_dest_folder(daxsync_pair* pair, char const* folder)
{
    guarded(pair, [&](SyncPair& engine) {
        engine.setDestFolder(wideFromNative(folder));
        handlerOf(engine).setOutsideFolder(wideFromNative(folder));
    });
}

void daxsync_set_temp_folder(daxsync_pair* pair, char const* folder)
{
    guarded(pair, [&](SyncPair& engine) {
        engine.setTempFolder(wideFromNative(folder));
        handlerOf(engine).setTempFolder(wideFromNative(folder));
    });
}

void daxsync_set_log_folder(daxsync_pair* pair, char const* folder)
{
    guarded(pair, [&](SyncPair& engine) { engine.setLogFolder(wideFromNative(folder)); });
}

void daxsync_set_compression_flag(daxsync_pair* pair, int flag)
{
    handlerOf(pairOf(pair)).setCompressionFlag(flag);
}

void daxsync_set_assetkey(daxsync_pair* pair, char const* assetId, int sequence, char const* key,
                          char const* insidePath)
{
    guarded(pair, [&](SyncPair& engine) {
        SecretString secret;
        secret.assign(key);
        if (!handlerOf(engine).setAssetKey(assetId, sequence, secret, optionalPath(insidePath)))
            engine.putNotification(L"ERROR", L"A key's folder lies in neither of the two, see the log");
    });
}

void daxsync_remove_assetkey(daxsync_pair* pair, char const* assetId, int sequence, char const* insidePath)
{
    guarded(pair,
            [&](SyncPair& engine) { handlerOf(engine).removeAssetKey(assetId, sequence, optionalPath(insidePath)); });
}

void daxsync_clear_assets(daxsync_pair* pair)
{
    handlerOf(pairOf(pair)).clearAssets();
}

void daxsync_cb_register_keynotfound(daxsync_pair* pair, KeyNotFoundCallback callback)
{
    handlerOf(pairOf(pair)).cb_registerKeyNotFound(callback);
}

int daxsync_change_assetkey(daxsync_pair* pair, char const* assetId, int sequence, char const* key, char const* folder)
{
    int containers = -1;
    if (!folder || !assetId || !key)
        return containers;
    guarded(pair, [&](SyncPair& engine) {
        SecretString secret;
        secret.assign(key);
        std::wstring const below = wideFromNative(folder);
        std::vector<std::wstring> failures;
        engine.renewContainers(
            below, [&] { containers = handlerOf(engine).changeAssetKey(below, assetId, sequence, secret, &failures); });
        for (std::wstring const& path : failures)
            engine.putNotification(
                L"ERROR",
                std::wstring(L"Could not change the key of ").append(lastComponent(path)).append(L", see the log"));
    });
    return containers;
}

void daxsync_init_state(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.initState(); });
}

void daxsync_sync_cycle(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.syncCycle(); });
}

void daxsync_scan_src_changes(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.scanSrcChanges(); });
}

void daxsync_scan_dest_changes(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.scanDestChanges(); });
}

void daxsync_sync_changes(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.syncChanges(); });
}

void daxsync_write_state(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.writeState(); });
}

void daxsync_sync_end(daxsync_pair* pair)
{
    pairOf(pair).syncEnd();
}

void daxsync_default_sleep(daxsync_pair* pair)
{
    guarded(pair, [](SyncPair& engine) { engine.defaultSleep(); });
}

int daxsync_default_sleep_tell(daxsync_pair* pair)
{
    int seconds = 0;
    guarded(pair, [&](SyncPair& engine) { engine.defaultSleep(seconds); });
    return seconds;
}

int daxsync_ok(daxsync_pair* pair)
{
    return pairOf(pair).isOk();
}

int daxsync_get_notifications_JSON(daxsync_pair* pair, wchar_t** out)
{
    int length = 0;
    *out = nullptr;
    guarded(pair, [&](SyncPair& engine) {
        std::wstring const json = engine.getNotificationsJSON();
        *out = static_cast<wchar_t*>(std::calloc(json.size() + 1, sizeof(wchar_t)));
        if (*out) {
            std::ranges::copy(json, *out);
            length = static_cast<int>(json.size());
        }
    });
    return length;
}

void daxsync_clear_notifications(daxsync_pair* pair)
{
    pairOf(pair).clearNotifications();
}

void freeme(void* memory)
{
    std::free(memory);
}
