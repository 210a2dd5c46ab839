@echo off
rem The launcher of this checkout.
setlocal
call :locate
set "PATH=%root%node_modules\.bin;%PATH%"
rem Half of the time would go into compiling the same files again.
set "NODE_COMPILE_CACHE=%root%.cache\launcher"
rem In a new checkout there are no packages yet.
if not exist "%root%node_modules\.installed-lock" node "%root%scripts\run.mjs" || exit /b 1
node "%root%packages\cli\src\main.ts" %*
exit /b

rem Called by a name in quotes, a script learns only in a part of its own where it lies.
:locate
set "root=%~dp0..\"
exit /b
