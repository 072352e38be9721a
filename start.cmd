@node "%~dp0scripts\start.mjs" %*
