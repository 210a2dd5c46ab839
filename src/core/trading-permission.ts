// Whether agents may send orders without asking. Programs of agents can write the settings file as well as the owner's page can, so
// what it allows counts only with a proof beside it, which the page's route seals with the machine key.
import { stat } from 'node:fs/promises';
import { isRecord } from '@corvask/base/is-record.ts';
import type { ConfigSections } from './config-sections.ts';
import { forbidsOrders, orderBans } from './order-bans.ts';
import { isSealedEnvelope, seal, unseal } from './sealing.ts';
import { readSection, sectionPath, updateSection } from './section-file.ts';

type AgentSettings = ConfigSections['agent'];

/** False also while it can't be opened: then the owner is asked anew. */
async function isAllowedByOwner({ allowedByOwner: proof }: AgentSettings, home: string): Promise<boolean> {
  if (!isSealedEnvelope(proof)) return false;
  const opened = await unseal(proof, home).catch(() => undefined);
  if (!isRecord(opened) || opened['allowAiTrading'] !== true) return false;
  const { agents: forbiddenAt = '' } = await orderBans.read(home);
  return String(opened['since']) > forbiddenAt; // else the settings are an older copy
}

/** Ends every permission that was given before. */
const noteAgentBan = (home: string): Promise<void> => orderBans.note({ agents: new Date().toISOString() }, home);

/** The settings as the owner's page has decided on them, to be stored. */
export async function withSealedPermission(decided: AgentSettings, stored: AgentSettings, home: string): Promise<AgentSettings> {
  if (!decided.allowAiTrading) {
    await noteAgentBan(home); // also when the file says so already: it may have been changed for a while
    return { ...decided, allowedByOwner: undefined };
  }
  const isOld = stored.allowAiTrading && (await isAllowedByOwner(stored, home));
  const proof = isOld ? stored.allowedByOwner : await seal({ allowAiTrading: true, since: new Date().toISOString() }, home);
  return { ...decided, allowedByOwner: proof };
}

/**
 * The stored settings as they count: agents may trade only while the proof is there, and newer than the owner's last ban. A permission that
 * was taken back in the file itself is noted as such a ban.
 */
export async function effectiveAgentSettings(stored: AgentSettings, home: string): Promise<AgentSettings> {
  const settings = { ...stored, allowedByOwner: undefined };
  if (stored.allowAiTrading) return { ...settings, allowAiTrading: await isAllowedByOwner(stored, home) };
  if (stored.allowedByOwner !== undefined) {
    const forget = async (current: AgentSettings) => {
      if (current.allowAiTrading) return undefined; // he has allowed it again meanwhile
      await noteAgentBan(home); // else the file as it was before would allow it again
      return { ...current, allowedByOwner: undefined };
    };
    await updateSection('agent', forget, home).catch(() => undefined); // a full disk keeps no system from starting
  }
  return settings;
}

/**
 * Why the settings files let nothing go out at this moment, if so. One that can't be read lets nothing out. `unasked` is what an agent sends
 * without the owner; where the mode is fixed, the environment has decided on it.
 */
export async function sendingBan(
  home: string,
  { unasked, isModeFixed }: { unasked: boolean; isModeFixed: boolean },
): Promise<string | undefined> {
  const trading = isModeFixed ? undefined : await readSection('trading', home).catch(() => ({ mode: 'readonly' as const }));
  if (trading && forbidsOrders(trading)) return 'the trading mode forbids all orders by now';
  const agent = unasked ? await readSection('agent', home).catch(() => undefined) : undefined;
  const isAllowed = !unasked || (agent?.allowAiTrading === true && (await isAllowedByOwner(agent, home).catch(() => false)));
  return isAllowed ? undefined : 'agents may send no more orders without asking';
}

/** When the settings file got the permission that the owner's page has not given, if it has one. */
export async function unconfirmedPermissionSince(home: string): Promise<Date | undefined> {
  const stored = await readSection('agent', home).catch(() => undefined); // a file that can't be read allows nothing
  if (!stored?.allowAiTrading || (await isAllowedByOwner(stored, home))) return undefined;
  return (await stat(sectionPath('agent', home))).mtime;
}
