#!/bin/sh
# exported_names.sh LIBRARY LIST: hosts link against these names, so none may vanish, and none may slip out unmeant.
# Where a change is meant, the list changes with it.
nm -DC --defined-only "$1" | sed -n 's/^[0-9a-f]* [TBDR] //p' | LC_ALL=C sort | diff -u "$2" -
