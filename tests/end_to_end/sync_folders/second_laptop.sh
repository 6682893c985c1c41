#!/bin/bash
# Three laptops with homes of their own, and a cloud client that carries their containers: second_laptop.sh SYNC_FOLDERS
set -eu
sync_folders=$1
top=$(mktemp -d)
cd "$top"
unset XDG_STATE_HOME
key=.local/state/daxsync/asset_key
declare -A hosts=()
trap 'kill ${hosts[@]} 2>/dev/null || :; rm -rf "$top"' EXIT

fail() { echo "FAILED: $*"; tail -n 20 ./*/log; exit 1; }
start() { (cd "$1" && HOME=$PWD exec "$sync_folders" plain encrypted > log 2>&1) & hosts[$1]=$!; }
stop() {
    kill -INT "${hosts[$1]}"
    wait "${hosts[$1]}" || fail "$1 ended with $?"
    unset "hosts[$1]"
}
# A container that changed on a laptop goes to the cloud, any other comes from there.
carry() {
    local laptop file
    for laptop in first second third; do
        for file in $(ls cloud "$laptop/encrypted" 2>/dev/null | grep 'daxel$' | sort -u); do
            local here=$laptop/encrypted/$file last=last/$laptop-$file
            if [ -e "$here" ] && ! cmp -s "$here" "$last"; then
                cp -p "$here" "$last"
                cp -p "$last" "cloud/$file"
            elif [ -e "$laptop/encrypted" ] && ! cmp -s "cloud/$file" "$last"; then
                cp -p "cloud/$file" "$last"
                cp -p "$last" incoming
                mv incoming "$here"
            fi
        done
    done
}
until_true() {
    for _ in $(seq 400); do
        carry
        if eval "$1"; then return; fi
        sleep 0.1
    done
    fail "$1"
}

mkdir -p cloud last first/plain second/encrypted
echo one > first/plain/one
start first
until_true '[ -e second/encrypted/one.daxel ]'

# The second has no key, and makes none.
start second
! wait "${hosts[second]}" || fail "it ran without the key"
grep -qF "$key" second/log && grep -qxF "$top/second/$key" second/log || fail "it doesn't tell which file to bring"
[ ! -e "second/$key" ] || fail "it made a key"
cp "first/$key" "second/$key"
echo two > second/plain-to-be
start second
until_true '[ -e second/plain/one ]'
mv second/plain-to-be second/plain/two
until_true '[ -e first/plain/two ]'

# The third was quicker than the cloud client, so it has made a key before the containers came.
mkdir -p third/plain
echo three > third/plain/three
start third
until_true '[ -e third/encrypted/three.daxel ] && grep -qxF "$top/third/$key" third/log'
stop third
cp "first/$key" "third/$key"
# The disk with its containers isn't mounted when it gets the key.
mv third/encrypted third/disk
mkdir third/encrypted
start third
timeout 60 sh -c 'until grep -q "a disk missing" third/log; do sleep 0.1; done' || fail "it misses no disk"
stop third
rm -r third/encrypted
mv third/disk third/encrypted
start third
until_true '[ -e first/plain/three ] && [ -e second/plain/three ] && [ -e third/plain/two ]'
for laptop in first second third; do stop $laptop; done
diff -r -x .rid first/plain second/plain && diff -r -x .rid first/plain third/plain || fail "they aren't in step"
