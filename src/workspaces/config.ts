import { resolve } from 'node:path';
import { jsonValue } from '@corvask/base/json-value.ts';
import { originsIn } from '../core/listed-origins.ts';
import { templatesPath, type Roots } from '../core/paths.ts';

/** What the workspace service starts from: computed once from the environment, kept for its life. */
export interface WorkspaceServiceConfig {
  /** The base command line of terminal and Web launches; never empty. */
  command: string[];
  /** Origins whose pages may open terminals, besides those that may use the whole web API. */
  allowedOrigins: Set<string>;
  allowAnyOrigin: boolean;
  /** Unsent terminal output, in bytes, at which output is paused, and at which it goes on. */
  bpHighWatermarkBytes: number;
  bpLowWatermarkBytes: number;
  replayBufferBytes: number;
  /** Holds the workspace directories and, under `state`, what all of them share. */
  launcherRoot: string;
  templatesDir: string;
  legacyBootstrapScript: string | null;
  /** Handed to bootstrap scripts; empty when there is none. */
  templateDir: string;
  bootstrapTimeoutMs: number;
  launcherRepoRoot: string;
}

/** Never fails: a bad value falls back or is clamped. */
export function loadConfig({
  env,
  roots: { launcherRoot, appHome },
}: {
  env: NodeJS.ProcessEnv;
  roots: Pick<Roots, 'launcherRoot' | 'appHome'>;
}): WorkspaceServiceConfig {
  const origins = originsIn(env, 'WEB_TERMINAL_ALLOWED_ORIGINS');
  const bpHighWatermarkBytes = parseIntEnv(env['WEB_TERMINAL_BP_HIGH'], 1 << 20, 1024, 1 << 30);
  return {
    command: parseCommand(env['WEB_TERMINAL_COMMAND']),
    allowedOrigins: new Set(origins.filter((origin) => origin !== '*')),
    allowAnyOrigin: origins.includes('*'),
    bpHighWatermarkBytes,
    bpLowWatermarkBytes: parseIntEnv(env['WEB_TERMINAL_BP_LOW'], 256 << 10, 0, bpHighWatermarkBytes),
    replayBufferBytes: parseIntEnv(env['WEB_TERMINAL_REPLAY_BYTES'], 512 << 10, 1024, 64 << 20),
    launcherRoot,
    templatesDir: resolve(env['VD_TEMPLATES_DIR'] ?? templatesPath(appHome)),
    legacyBootstrapScript: env['VD_BOOTSTRAP_SCRIPT'] ? resolve(env['VD_BOOTSTRAP_SCRIPT']) : null,
    templateDir: env['VD_TEMPLATE_DIR'] ? resolve(env['VD_TEMPLATE_DIR']) : '',
    bootstrapTimeoutMs: parseIntEnv(env['VD_BOOTSTRAP_TIMEOUT_MS'], 60_000, 1000, 600_000),
    launcherRepoRoot: process.cwd(),
  };
}

/** A JSON list of texts, or words parted by blanks. */
export function parseCommand(raw: string | undefined): string[] {
  const text = raw?.trim() ?? '';
  if (text === '') return ['claude'];
  if (text.startsWith('[')) {
    const list = jsonValue(text);
    if (Array.isArray(list) && list.length > 0 && list.every((part) => typeof part === 'string')) return list;
  }
  return text.split(/\s+/);
}

/** The whole number at the start of a setting, within bounds; `fallback` as it is when there is none. */
function parseIntEnv(raw: string | undefined, fallback: number, min: number, max: number): number {
  const value = Number.parseInt(raw ?? '', 10);
  return Number.isNaN(value) ? fallback : Math.min(max, Math.max(min, value));
}
