// The entry of the desktop application.
import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { DESKTOP_APPLICATION_ID } from '@corvask/base/launch-profile.ts';
import { surviveLostOutput } from '@corvask/base/lost-output.ts';
import { takeoverRequested } from '@corvask/guardian-runtime/home-ownership.ts';
import { app } from 'electron';
import { delayQuitUntilStopped } from './app-exit.ts';
import { registerAppScheme } from './app-scheme.ts';
import { desktopShell } from './desktop-shell.ts';
import { existingOwnerSmokeMode } from './existing-owner-startup.ts';

registerAppScheme();
// Windows shows the notifications of those alone whose entry in the start menu bears the same name.
if (process.platform === 'win32') app.setAppUserModelId(DESKTOP_APPLICATION_ID);

const { env } = process;
if (existingOwnerSmokeMode(env) !== undefined) {
  // Machines that run acceptance tests have neither a graphics card nor a sandbox.
  for (const name of ['no-sandbox', 'disable-gpu']) app.commandLine.appendSwitch(name);
  app.disableHardwareAcceleration();
  const userData = env['BRIVORA_DESKTOP_SMOKE_USER_DATA']?.trim();
  if (userData) {
    mkdirSync(userData, { recursive: true });
    app.setPath('userData', resolve(userData));
  }
}
const takeover = takeoverRequested(env);
// The wish was for this start and this home, not for what the shell starts or is started anew with.
delete env['BRIVORA_TAKEOVER'];

const shell = desktopShell({ env, takeover });
delayQuitUntilStopped(shell);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.quit());
surviveLostOutput();

void app.whenReady().then(() => shell.start());
