@echo off
node "%~dp0scripts\start.mjs" %*
if %errorlevel%==0 exit /b
set code=%errorlevel%
rem After a double click, the console would close over the error.
pause
exit /b %code%
