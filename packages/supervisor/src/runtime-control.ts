// Lets launchers read the status of a home's system and stop it, under `npm start` and under the desktop shell alike.
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';
import { startControlServer } from '@corvask/guardian-runtime/control-server.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';

export interface RuntimeControlOptions {
  home: string;
  appHome: string;
  project: NerithProjectIdentity;
  /** As the home's lock names it. */
  launcher: string;
  mode: 'foreground' | 'detached';
  provider: { kind: string; contentIdentity?: string };
  /** What changes while the system runs. */
  status: () => {
    state: 'starting' | 'running' | 'stopping';
    web?: string | undefined;
    components?: Record<string, string> | undefined;
    detail?: string | undefined;
  };
  stop: () => void;
}

/** Gives the way to stop. */
export function startRuntimeControl(options: RuntimeControlOptions): Promise<() => Promise<void>> {
  const { home, appHome, project, launcher, mode, provider, status, stop } = options;
  const startedAt = new Date().toISOString();
  const owner = { surface: launcher.replace('guardian-', ''), pid: process.pid, startedAt, launchRoot: appHome };
  return startControlServer({
    home,
    log: console.error,
    methods: {
      'runtime.status': () => {
        const { state, web, components, detail } = status();
        return {
          control: { apiVersion: 1, minClientApiVersion: 1, capabilities: ['runtime.stop'] },
          productVersion: versionOf(appHome),
          state,
          nerithProject: project,
          owner: { ...owner, instanceId: String(process.pid), mode },
          endpoints: { ...(web !== undefined && { web }) },
          provider: { root: appHome, ...provider },
          components,
          detail,
          capabilities: ['runtime.stop'],
        };
      },
      // The answer goes out first: the end of this process would cut it off.
      'runtime.stop': () => void setImmediate(stop),
    },
  });
}

function versionOf(appHome: string): string | undefined {
  const manifest: unknown = JSON.parse(readFileSync(resolve(appHome, 'package.json'), 'utf8'));
  return isRecord(manifest) && typeof manifest['version'] === 'string' ? manifest['version'] : undefined;
}
