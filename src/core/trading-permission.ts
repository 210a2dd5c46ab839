// Whether orders go out at all, and whether agents may send them without asking. Programs of agents can write the settings files as well as the
// owner's page can, so agents may only with a proof in the file, which the page's route seals with the machine key.
import { stat } from 'node:fs/promises';
import { isRecord } from '@corvask/base/is-record.ts';
import type { ConfigSections } from './config-sections.ts';
import { lastAllowed, noteAllowed, noteFirstAllowed, type Permissions } from './permission-record.ts';
import { isSealedEnvelope, seal, unseal } from './sealing.ts';
import { readSection, sectionPath, updateSection } from './section-file.ts';
import { ownerNoticeLog } from './stored-file.ts';

type AgentSettings = ConfigSections['agent'];
type TradingSettings = ConfigSections['trading'];

const forbidsOrders = ({ mode }: Pick<TradingSettings, 'mode'>): boolean => mode === 'readonly' || mode === 'lite';

export const tradingPermissions = (section: TradingSettings): Permissions => ({ trading: forbidsOrders(section) ? [] : ['orders'] });

const agentPermissions = (allowAiTrading: boolean): Permissions => ({ agents: allowAiTrading ? ['orders'] : [] });

const isLastAllowed = async (subject: 'trading' | 'agents', home: string): Promise<boolean> =>
  (await lastAllowed(home))[subject]?.includes('orders') ?? true;

/** The trading section as it counts. One that allows what the owner has forbidden since is an older copy. */
export async function effectiveTradingSettings(stored: TradingSettings, home: string): Promise<TradingSettings> {
  const { trading } = await noteFirstAllowed(tradingPermissions(stored), home);
  if (forbidsOrders(stored) || trading?.includes('orders')) return stored;
  const readonly = { mode: 'readonly' } as const;
  const forbid = async (current: TradingSettings) => {
    if (forbidsOrders(current) || (await isLastAllowed('trading', home))) return undefined; // he has chosen meanwhile
    const message = `You have forbidden all orders, and ${sectionPath('trading', home)} allows them: it is an older copy, or was changed by hand or by an earlier release. None go out until you choose a trading mode in the settings.`;
    ownerNoticeLog(home).tellOwner('config.trading_older', message);
    return { ...current, ...readonly };
  };
  return updateSection('trading', forbid, home).catch(() => ({ ...stored, ...readonly })); // a full disk keeps no system from starting
}

/** False also while the proof can't be opened: then the owner is asked anew. */
async function isAllowedByOwner({ allowedByOwner: proof }: AgentSettings, home: string): Promise<boolean> {
  if (!isSealedEnvelope(proof)) return false;
  const opened = await unseal(proof, home).catch(() => undefined);
  return isRecord(opened) && opened['allowAiTrading'] === true && isLastAllowed('agents', home);
}

/** The settings as the owner's page has decided on them, to be stored. */
export async function withSealedPermission(decided: AgentSettings, home: string): Promise<AgentSettings> {
  const { allowAiTrading } = decided;
  await noteAllowed(agentPermissions(allowAiTrading), home);
  return { ...decided, allowedByOwner: allowAiTrading ? await seal({ allowAiTrading }, home) : undefined };
}

/**
 * The stored settings as they count: agents may trade only while the proof is there, and the owner has forbidden nothing since. What was taken back
 * in the file itself is noted as forbidden.
 */
export async function effectiveAgentSettings(stored: AgentSettings, home: string): Promise<AgentSettings> {
  const settings = { ...stored, allowedByOwner: undefined };
  if (stored.allowAiTrading) return { ...settings, allowAiTrading: await isAllowedByOwner(stored, home) };
  if (await isLastAllowed('agents', home)) {
    const forbid = async (current: AgentSettings) => {
      if (!current.allowAiTrading) await noteAllowed(agentPermissions(false), home); // else he has allowed it again meanwhile
      return undefined;
    };
    await updateSection('agent', forbid, home).catch(() => undefined); // a file that can't be read allows nothing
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
  if (trading && (forbidsOrders(trading) || !(await isLastAllowed('trading', home)))) return 'the trading mode forbids all orders by now';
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
