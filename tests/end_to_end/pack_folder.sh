#!/bin/bash
# What the example packs comes out as it was, for whoever knows the password: pack_folder.sh PACK_FOLDER
set -eu
top=$(mktemp -d)
trap 'rm -rf "$top"' EXIT
cd "$top"
fail() { echo "FAILED: $*"; exit 1; }

mkdir -p "folder/Bücher/empty"
seq 10000 > folder/Bücher/numbers
: > folder/nothing
ln -s nothing folder/link
password=$'secret\n'

printf '%s' "$password$password" | "$1" folder archive.zip here > list || fail "the right password"
diff -r folder here/folder || fail "something else came out"
[ "$(wc -l < list)" = 6 ] && grep -qx "folder/Bücher/numbers" list || fail "the list is $(cat list)"
! grep -q 1234 archive.zip || fail "it isn't encrypted"
if printf '%sfalse\n' "$password" | "$1" folder archive.zip there; then fail "a false password"; fi
if "$1" folder archive.zip there < /dev/null; then fail "no password"; fi
[ ! -e there/folder/Bücher/numbers ] || fail "it came out without the password"
