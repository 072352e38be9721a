@node "%~dp0scripts\test.mjs" %*
