// `npm start`: runs the whole system for an owner who reaches it with a browser.
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { format } from 'node:util';
import { errorMessage } from '@corvask/base/error-code.ts';
import { surviveLostOutput } from '@corvask/base/lost-output.ts';
import { NATIVE_RELEASE } from '@corvask/cli/launch-context.ts';
import { releaseIdentity } from '@corvask/cli/installed-release.ts';
import { resolveBrivoraHome } from '@corvask/cli/server-control.ts';
import { takeoverRequested } from '@corvask/guardian-runtime/home-ownership.ts';
import { legacyDataNoticeLines } from '@corvask/guardian-runtime/legacy-data-notice.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { proxyEnvFromRules } from '@corvask/guardian-runtime/proxy-env.ts';
import { RuntimeAlreadyRunningError } from '@corvask/guardian-runtime/runtime-lock.ts';
import { rememberStartSettings } from '@corvask/guardian-runtime/start-settings.ts';
import { assertTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { localSystem } from './local-system.ts';
import { cacheDirectory } from './program-build.ts';
import { resolveManagedRuntimeEnv } from './managed-runtime-env.ts';
import { limitedServerLog, openServerLog, serverLog, terminalOutput } from './terminal-output.ts';

/** How the runtime begins the line that says why it can't go on. */
const FATAL = 'fatal: ';

/** Without the name of the part that it comes from. */
const sentenceOf = (error: unknown): string => errorMessage(error).replace(/^\[guardian\] ./, (prefix) => prefix.slice(-1).toUpperCase());

/** In the background, the launcher shows what is written so, and it's only what the owner has to read. */
const show = (line: string): void => void process.stdout.write(`${line}\n`);

async function start(env: NodeJS.ProcessEnv): Promise<void> {
  // Other launchers show whether this system runs in a terminal or in the background.
  const isDetached = env['BRIVORA_DETACHED'] === '1';
  const appHome = env['BRIVORA_APP_HOME'] || fileURLToPath(new URL('../../..', import.meta.url));
  const contentIdentity = releaseIdentity(appHome);
  const home = resolveBrivoraHome({ env });
  assertTradingMode(env);

  // In the background, the error output is the log.
  const log = limitedServerLog(home, isDetached ? process.stderr : openServerLog(home));
  const say = (...values: unknown[]) => {
    const text = format(...values);
    log.write(`${text}\n`);
    if (!isDetached && !text.startsWith('[guardian]')) show(text);
  };
  Object.assign(console, { log: say, warn: say, error: say });
  console.log('Brivora is starting ...');

  const system = localSystem({
    home,
    launcherRoot: resolve(env['VD_LAUNCHER_ROOT']?.trim() || resolve(home, 'workspaces')),
    appHome,
    cache: cacheDirectory(appHome),
    project: resolveNerithProjectIdentity({ home, appRoot: appHome, env }),
    env,
    managedRuntime: {
      ...resolveManagedRuntimeEnv({ appHome, launcherMode: contentIdentity === null ? 'dev' : 'cli' }),
      // The runtime tells the owner of newer releases of the same kind.
      ...(contentIdentity !== null && { BRIVORA_INSTALL_SOURCE: resolve(appHome, '../../install-source.json') }),
    },
    launcher: isDetached ? 'guardian-cli-server' : 'guardian-cli',
    mode: isDetached ? 'detached' : 'foreground',
    provider: contentIdentity === null ? { kind: 'source' } : { kind: NATIVE_RELEASE, contentIdentity },
    web: {
      transport: 'http',
      proxyEnv: () => proxyEnvFromRules('', env),
      output: terminalOutput(log, show),
    },
    onOwnershipLost(error) {
      console.error(error.message);
      void stop(1);
    },
    onRuntimeExit(wasReady) {
      const what = wasReady ? 'Brivora has ended by a fault. Start it again.' : 'Brivora could not start.';
      const reason = system.lastLines().findLast((line) => line.startsWith(FATAL));
      console.error(`${what} ${reason?.slice(FATAL.length) ?? `What happened is written to ${serverLog(home)}`}`);
      void stop(1);
    },
    onStopRequest: () => void stop(),
  });

  let stopping: Promise<void> | undefined;
  const stop = (exitCode = 0) => {
    process.exitCode ||= exitCode;
    stopping ??= (async () => {
      if (exitCode === 0) console.log('\nBrivora is stopping ...'); // below the Ctrl-C that the terminal shows
      await system.stop();
      await system.release();
      process.exit();
    })();
    return stopping;
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void stop());

  try {
    await system.acquireHome({ takeover: takeoverRequested(env) });
    await rememberStartSettings(home, env);
    for (const line of legacyDataNoticeLines({ env, home })) console.log(line);
    await system.prepare();
    await system.run();
    console.log(`\nBrivora is running. Open ${system.url()} in a browser; Ctrl-C stops it.`);
    if (!isDetached) console.log(`What it does is written to ${serverLog(home)}\n`);
  } catch (error) {
    if (stopping === undefined) console.error(sentenceOf(error));
    await stop(error instanceof RuntimeAlreadyRunningError ? error.exitCode : 1);
  }
}

surviveLostOutput();

try {
  await start(process.env);
} catch (error) {
  console.error(sentenceOf(error));
  process.exitCode = 1;
}
