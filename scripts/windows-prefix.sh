#!/bin/sh
# Makes in the folder given a Wine prefix, from which every test run gets its own copy.
set -eu
export WINEPREFIX="$1" WINEDEBUG=-all WINEDLLOVERRIDES='mscoree,mshtml,winedevice.exe='
wine wineboot -i
wine winecfg -v win10
# esbuild.exe needs this library, which Wine 8 lacks.
printf 'LIBRARY bcryptprimitives.dll\nEXPORTS\nProcessPrng=advapi32.SystemFunction036\n' >"$1/prng.def"
x86_64-w64-mingw32-ld --shared -e 0 -o "$1/drive_c/windows/system32/bcryptprimitives.dll" "$1/prng.def"
wineserver -w
rm "$1/dosdevices/z:" # It leads to the root folder, through which other tools would search the whole computer.
