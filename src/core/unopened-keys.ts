import { succeeds } from '@corvask/base/error-code.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { accountListsSetAside, readUTAsConfig } from './accounts.ts';
import type { SectionName } from './config-sections.ts';
import { connectorsPath } from './connector-config.ts';
import type { StructuredLogger } from './logger.ts';
import { hasUnopenedKeys } from './sealed-fields.ts';
import { isSealedEnvelope, sealingKeyPath, unseal } from './sealing.ts';
import { secretSections, sectionPath } from './section-file.ts';

const sectionNames: Partial<Record<SectionName, string>> = {
  aiProvider: 'AI keys',
  marketData: 'keys of market data',
  crypto: 'older keys of crypto exchanges',
  securities: 'older keys of brokers',
};

/** Tells the owner what doesn't open with the machine's key: as a rule the key was lost, and a backup has it. */
export async function tellUnopenedKeys(home: string, log: Pick<StructuredLogger, 'tellOwner'>): Promise<void> {
  const unopened: string[] = [];
  const accounts = await readUTAsConfig(home).catch(() => undefined);
  if (accounts?.length === 0 && (await accountListsSetAside(home)).length > 0) unopened.push('trading accounts');
  const connectors = await loadJsonFile(connectorsPath(home)).catch(() => undefined);
  const opens = !isSealedEnvelope(connectors) || (await succeeds(unseal(connectors, home)));
  if (!opens) unopened.push('chat connections');
  for (const name of secretSections) {
    const section = await loadJsonFile(sectionPath(name, home)).catch(() => undefined);
    if (await hasUnopenedKeys(section, home)) unopened.push(sectionNames[name] ?? name);
  }
  const problem = `${sealingKeyPath(home)} is missing or is not the key that these were locked with`;
  await ownerNotices(home).withdraw((text) => text.startsWith(problem)); // what was locked then may open now
  if (unopened.length === 0) return;
  const message = `${problem}: ${unopened.join(', ')}. Put it back from a backup and start Brivora again, and they are there as before.`;
  log.tellOwner('keys.unopened', message);
}
