// Which keyboard the owner types on. It is read on macOS alone; on other systems it is null.
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { systemClock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { resultWithin } from '@corvask/base/time-limit.ts';
import { jsonValue } from '@corvask/base/json-value.ts';

const KEYBOARD_INPUT_SOURCE_TIMEOUT_MS = 500;
const MAC_SELECTED_INPUT_SOURCES_JSON_COMMAND = [
  '/usr/bin/defaults export com.apple.HIToolbox -',
  '/usr/bin/plutil -extract AppleSelectedInputSources xml1 -o - -',
  '/usr/bin/plutil -convert json -o - -',
].join(' | ');

/** Null where it cannot be told. */
export async function readKeyboardInputSourceId(platform: NodeJS.Platform = process.platform): Promise<string | null> {
  if (platform !== 'darwin') return null;
  const selected = await runProbe('/bin/sh', ['-c', MAC_SELECTED_INPUT_SOURCES_JSON_COMMAND])
    .then(readSelectedInputSourceIdFromJson)
    .catch(() => undefined);
  if (selected !== undefined) return selected;
  const layoutQuery = ['read', 'com.apple.HIToolbox', 'AppleCurrentKeyboardLayoutInputSourceID'];
  const layout = await runProbe('/usr/bin/defaults', layoutQuery).catch(() => '');
  return layout.trim() || null;
}

/** The last one in the list is in use; palettes and the like are no keyboards. */
export function readSelectedInputSourceIdFromJson(json: string): string | undefined {
  const sources = jsonValue(json);
  if (!Array.isArray(sources)) return undefined;
  for (const source of sources.toReversed()) {
    if (!isRecord(source)) continue;
    const kind = source['InputSourceKind'];
    if (typeof kind === 'string' && kind.toLowerCase().includes('non keyboard')) continue;
    for (const id of [source['Input Mode'], source['Bundle ID']]) if (typeof id === 'string' && id.trim() !== '') return id.trim();
  }
  return undefined;
}

/** Gives what the command prints. One that hangs is ended with all that it has started. */
async function runProbe(command: string, args: string[]): Promise<string> {
  const child = spawnChild(command, args, { stdio: ['ignore', 'pipe', 'ignore'], detached: true });
  try {
    const ended = Promise.all([text(child.stdout), once(child, 'close') as Promise<[number | null]>]);
    const [output, [code]] = await resultWithin(ended, KEYBOARD_INPUT_SOURCE_TIMEOUT_MS, systemClock, `${command} does not end`);
    if (code === 0) return output;
    throw new Error(`${command} has failed`);
  } catch (error) {
    if (child.pid !== undefined) await terminateProcessTree(child.pid, { graceMs: 0 });
    throw error;
  }
}
