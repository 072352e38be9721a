@echo off
echo Kestrune checks this computer. It takes two minutes; leave the windows that open alone.
node "%~dp0scripts\start.mjs" --check-computer
start "" notepad "%USERPROFILE%\kestrune-check.txt"
