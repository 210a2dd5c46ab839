// Whether agents may send orders without asking. Programs of agents can write the settings file as well as the owner's page can, so
// what it allows counts only with the owner's word beside it, which the page's door seals with the machine key.
import { stat } from 'node:fs/promises';
import { isRecord } from '@corvask/base/is-record.ts';
import type { ConfigSections } from './config-sections.ts';
import { orderBans } from './order-bans.ts';
import { isSealedEnvelope, seal, unseal } from './sealing.ts';
import { readSection, sectionPath, updateSection } from './section-file.ts';

type AgentSettings = ConfigSections['agent'];

/** False also while it can't be opened: then the owner is asked anew. */
async function isAllowedByOwner({ allowedByOwner: word }: AgentSettings, home: string): Promise<boolean> {
  if (!isSealedEnvelope(word)) return false;
  const opened = await unseal(word, home).catch(() => undefined);
  if (!isRecord(opened) || opened['allowAiTrading'] !== true) return false;
  const { agents: forbiddenAt = '' } = await orderBans.read(home);
  return String(opened['since']) > forbiddenAt; // else the settings are an older copy
}

/** The settings as the owner's page has decided on them, to be stored. */
export async function withOwnersWord(decided: AgentSettings, stored: AgentSettings, home: string): Promise<AgentSettings> {
  if (!decided.allowAiTrading) {
    if (stored.allowAiTrading) await orderBans.note({ agents: new Date().toISOString() }, home);
    return { ...decided, allowedByOwner: undefined };
  }
  const isOld = stored.allowAiTrading && (await isAllowedByOwner(stored, home));
  const word = isOld ? stored.allowedByOwner : await seal({ allowAiTrading: true, since: new Date().toISOString() }, home);
  return { ...decided, allowedByOwner: word };
}

/** The stored settings as they count. What has been forbidden meanwhile takes a new word of the owner. */
export async function settingsInForce(stored: AgentSettings, home: string): Promise<AgentSettings> {
  const settings = { ...stored, allowedByOwner: undefined };
  if (stored.allowAiTrading) return { ...settings, allowAiTrading: await isAllowedByOwner(stored, home) };
  if (stored.allowedByOwner !== undefined) {
    const forget = (current: AgentSettings) => (current.allowAiTrading ? undefined : { ...current, allowedByOwner: undefined });
    await updateSection('agent', forget, home).catch(() => undefined); // a full disk keeps no system from starting
  }
  return settings;
}

/** When the settings file got the permission that the owner's page has not given, if it has one. */
export async function unconfirmedSince(home: string): Promise<Date | undefined> {
  const stored = await readSection('agent', home).catch(() => undefined); // a file that can't be read allows nothing
  if (!stored?.allowAiTrading || (await isAllowedByOwner(stored, home))) return undefined;
  return (await stat(sectionPath('agent', home))).mtime;
}
