#!/bin/sh
# Runs a Windows program under Wine: windows-run.sh PROGRAM ARGUMENT...
# Drive C: also gets what is in the folder KESTRUNE_DRIVE.
folder=$(cd "$(dirname "$0")/../build/windows" && pwd)
# A Wine server of its own for each run, since a shared one is the bottleneck. Its registry is written in place.
prefix=$(mktemp -d "$folder/run-XXXXXX")
cp -al "$folder/prefix/." "$prefix"
cp --remove-destination "$folder"/prefix/*.reg "$prefix"
ln -sfn / "$prefix/dosdevices/z:"
[ -z "$KESTRUNE_DRIVE" ] || cp -al "$KESTRUNE_DRIVE/." "$prefix/drive_c"

trap : TERM INT # Ends the wait below.

# Nobody would close a Notepad.
export WINEPREFIX="$prefix" WINEDEBUG=-all WINEDLLOVERRIDES='mscoree,mshtml,winedevice.exe,notepad.exe=' LC_ALL=C.UTF-8
# Windows' Node.js can't write to a Linux pipe.
wine "$@" </dev/null >"$prefix/out" 2>"$prefix/err" &
wait $!
code=$?
cat "$prefix/out"
cat "$prefix/err" >&2
wineserver -k
rm -rf "$prefix"
exit $code
