/* Brings a plain folder and its encrypted counterpart in step, once: one_cycle STATE PLAIN ENCRYPTED
 *
 * The key is in ASSET_KEY: arguments are there for every user to see. */

#include <daxsync.h>

#include <locale.h>
#include <stdio.h>
#include <stdlib.h>

int main(int argc, char** argv)
{
    char const* const key = getenv("ASSET_KEY");
    daxsync_pair* pair = NULL;
    wchar_t* notifications = NULL;
    int ok;

    if (argc != 4 || !key)
        return 2;
    setlocale(LC_ALL, ""); /* for the names that are printed */
    daxsync_init(&pair);
    daxsync_set_state_path(pair, argv[1]);
    daxsync_set_temp_folder(pair, argv[1]);
    daxsync_set_source_folder(pair, argv[2]);
    daxsync_set_dest_folder(pair, argv[3]);
    daxsync_set_assetkey(pair, "me", 1, key, NULL);

    daxsync_init_state(pair);
    daxsync_sync_cycle(pair);

    daxsync_get_notifications_JSON(pair, &notifications);
    printf("%ls\n", notifications);
    freeme(notifications);
    ok = daxsync_ok(pair);
    daxsync_delete(pair);
    return ok ? 0 : 1;
}
