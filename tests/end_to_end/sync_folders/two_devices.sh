#!/bin/bash
# Two devices share a folder of containers: on one the example host runs, the other makes single cycles.
# two_devices.sh SYNC_FOLDERS ONE_CYCLE
set -eu
sync_folders=$1 one_cycle=$2
top=$(mktemp -d)
cd "$top"
export XDG_STATE_HOME=$top/state
host=
trap '[ -z "$host" ] || kill "$host" 2>/dev/null; rm -rf "$top"' EXIT

fail() { echo "FAILED: $*"; cat log; exit 1; }
until_true() {
    for _ in $(seq 400); do
        if eval "$1"; then return; fi
        sleep 0.1
    done
    fail "$1"
}
start() { "$sync_folders" plain encrypted > log 2>&1 & host=$!; }
stop() {
    kill -INT "$host"
    wait "$host" || fail "the host ended with $?"
    host=
}
# The folder in which its program was started is gone.
other_device() {
    mkdir gone
    (
        cd gone
        rmdir "$top/gone"
        ASSET_KEY=$(cat "$top/state/daxsync/asset_key") \
            "$one_cycle" "$top/other/state" "$top/other/plain" "$top/encrypted"
    ) > /dev/null
}

mkdir -p plain/Bücher encrypted other/plain other/state
head -c 3000000 /dev/urandom > plain/Bücher/large
: > plain/empty
echo "with an odd name" > $'plain/a\\b "c" \xff'
start
until_true '[ -e encrypted/Bücher/large.daxel ] && [ $(ls encrypted | wc -l) = 3 ]'
[ "$(stat -c %a state/daxsync/asset_key)" = 600 ] || fail "the key's mode"
! "$sync_folders" plain encrypted > second 2>&1 || fail "two hosts ran at once"
stop
other_device
diff -r -x .rid plain other/plain || fail "the other device got something else"
timeout 20 "$sync_folders" encrypted plain > log 2>&1 || :
[ -e plain/empty ] || fail "who mixes the folders up sends the plain files away"

# What happens while the host is away arrives when it's back; what happens later, in the next cycle.
echo new > other/plain/Bücher/new
rm other/plain/empty
mv other/plain/Bücher/large other/plain/moved
other_device
too_long=$(printf 'x%.0s' {1..250}) # for a container's name
echo long > "plain/$too_long"
start
until_true '[ -e plain/Bücher/new ] && [ ! -e plain/empty ] && [ -e plain/moved ]'
echo later > plain/later
rm $'plain/a\\b "c" \xff'
until_true '[ -e encrypted/later.daxel ] && grep -q "^Deleted a" log'
stop
[ "$(grep -c "^Could not copy $too_long" log)" = 1 ] || fail "a failure isn't told once"
! grep -q "^Copy ~" log || fail "it asks for a key without need"
diff -r -x .rid -x later -x "$too_long" -x 'a*' plain other/plain || fail "the trees differ"

# What goes wrong at the start is told as it is, and no half key stays.
lock=$(echo state/daxsync/pairs/plain-*/lock)
rm "$lock"
mkdir "$lock"
! "$sync_folders" plain encrypted > log 2>&1 || fail "it ran without a lock"
grep -q "Is a directory" log || fail "it doesn't tell why there is no lock"
rmdir "$lock"
(trap "" XFSZ; ulimit -f 0; XDG_STATE_HOME=$top/full "$sync_folders" elsewhere others 2>&1 || :) | cat > log
grep -q "File too large" log || fail "it doesn't tell why there is no key"
[ -z "$(ls full/daxsync)" ] || fail "a part of a key stays"

# An unmounted disk deletes nothing.
mv plain away
start
until_true 'grep -q "a disk missing" log'
kill -INT "$host"; wait "$host" || :
host=
[ -e encrypted/moved.daxel ] && [ ! -e plain ] || fail "the containers went with the folder"
mv away plain

# A lost key comes back from the pair that uses it, also when somebody has started afresh as he was told to. No other
# pair gets another one.
eval "$(grep ^mkdir log)"
mv state/daxsync/asset_key lost
! "$sync_folders" elsewhere others > log 2>&1 || fail "it ran without the key"
[ ! -e state/daxsync/asset_key ] || fail "it made another key"
start
until_true 'cmp -s lost state/daxsync/asset_key'
stop

# The folders were deleted on purpose, and the user does what he is told.
rm -r plain encrypted
start
until_true 'grep -q "a disk missing" log'
kill -INT "$host"; wait "$host" || :
host=
eval "$(grep ^mkdir log)"
echo again > plain/again
start
until_true '[ -e encrypted/again.daxel ]'
stop
