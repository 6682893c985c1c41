#!/bin/sh
# exported_names.sh LIBRARY LIST PLUGIN: hosts link against these names, so none may vanish, and none may slip out
# unmeant. Where a change is meant, the list changes with it. None may be among the plug-in's either: it looks up its own
# functions by name, and would find ours.
export LC_ALL=C
exported() {
    nm -D --defined-only "$1" | sed -n 's/^[0-9a-f]* [TBDR] //p' | sort -u
}
exported "$1" | c++filt | sort | diff -u "$2" - || exit
shared=$({ exported "$1" && exported "$3"; } | sort | uniq -d)
[ -z "$shared" ] || { echo "$3 exports these, too: $shared"; exit 1; }
