@echo off
setlocal
call :locate
set NODE_OPTIONS=
rem In an installed application, Node is the window's own program.
set ELECTRON_RUN_AS_NODE=1
if not defined BRIVORA_NODE set BRIVORA_NODE=node
"%BRIVORA_NODE%" "%directory%..\shim.cjs" "%program%" %*
exit /b

rem Called by a name in quotes, a script learns only in a part of its own where it lies.
:locate
set "directory=%~dp0"
set "program=%~n0"
exit /b
