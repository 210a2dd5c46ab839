// What the owner has forbidden about orders.
import * as z from 'zod';
import { banNote } from './ban-note.ts';
import type { ConfigSections } from './config-sections.ts';
import { readSection, sectionPath, updateSection } from './section-file.ts';
import { ownerNoticeLog } from './stored-file.ts';

export const orderBans = banNote(
  'order-bans.json',
  z.object({
    /** When the owner has forbidden all orders, as long as that is so. */
    orders: z.string().optional(),
    /** When agents were last forbidden to send orders unasked. */
    agents: z.string().optional(),
  }),
);

export const forbidsOrders = ({ mode }: Pick<ConfigSections['trading'], 'mode'>): boolean => mode === 'readonly' || mode === 'lite';

/**
 * Notes what the owner has decided before there was a note. To be called before a damaged section is replaced: the ban that then counts is
 * not his.
 */
export async function noteEarlierOrderBan(home: string): Promise<void> {
  if (await orderBans.exists(home)) return;
  const stored = await readSection('trading', home).catch(() => undefined);
  await orderBans.note({ orders: stored && forbidsOrders(stored) ? new Date().toISOString() : undefined }, home);
}

/** The trading section as it counts. One that allows what the owner has forbidden since is an older copy. */
export async function applyOrderBans(stored: ConfigSections['trading'], home: string): Promise<ConfigSections['trading']> {
  const areForbidden = async () => (await orderBans.read(home)).orders !== undefined;
  if (forbidsOrders(stored) || !(await areForbidden())) return stored;
  const forbid = async (current: ConfigSections['trading']) => {
    if (forbidsOrders(current) || !(await areForbidden())) return undefined; // he has chosen meanwhile
    const message = `You have forbidden all orders, and ${sectionPath('trading', home)} allows them: it is an older copy, or was changed by hand or by an earlier release. None go out until you choose a trading mode in the settings.`;
    ownerNoticeLog(home).tellOwner('config.trading_older', message);
    return { ...current, mode: 'readonly' as const };
  };
  return updateSection('trading', forbid, home);
}
