#!/bin/bash
# What is installed works for hosts in C, C++ and Python, wherever it lies: installation.sh BUILD_FOLDER EXAMPLES
set -eu
prefix=$(mktemp -d)/prefix
trap 'rm -rf "$(dirname "$prefix")"' EXIT
cmake --install "$1" --prefix "$prefix" > "$prefix.log" || { cat "$prefix.log"; exit 1; }

export PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name daxsyncpair.pc)")
flags=$(pkg-config --cflags --libs daxsyncpair)
cd "$prefix"
mkdir state plain encrypted
echo text > plain/file
cc "$2/one_cycle.c" -o one_cycle $flags
ASSET_KEY="a passphrase" ./one_cycle "$PWD/state" "$PWD/plain" "$PWD/encrypted"
[ -e encrypted/file.daxel ]
c++ -std=c++20 "$2/pack_folder.cpp" -o pack_folder $flags
printf 'secret\nsecret\n' | ./pack_folder plain archive.zip target

# Below /usr/local Debian's Python finds it by itself.
python=/usr/bin/python3.11
modules=$($python -c 'import sysconfig; print(sysconfig.get_path("platlib"))')
PYTHONPATH=$prefix/${modules#/usr/local/} $python -c 'import daxelmeta; daxelmeta.Dataset()'
