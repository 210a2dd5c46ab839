import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { migrationContext, runMigrations } from '#src/migrations/runner.ts';
import { bootstrapLockDir, withConfigBootstrapLock } from './config-bootstrap-lock.ts';
import {
  sectionSchemas,
  validSections,
  type ConfigSections,
  type MarketDataConfig,
  type SectionName,
  type ToolsConfig,
} from './config-sections.ts';
import type { Roots } from './paths.ts';
import { noteAllowed } from './permission-record.ts';
import { applyGlobalProviderKeys, mirrorProviderKeysToGlobal } from './provider-keys.ts';
import { unmaskSecrets } from './secret-fields.ts';
import { effectiveAgentSettings, effectiveTradingSettings, tradingPermissions, withSealedPermission } from './trading-permission.ts';
import {
  defaultSection,
  readSection,
  readSectionOr,
  readSectionOrSetAside,
  replaceSection,
  seedSection,
  sectionPath,
  seedTradingSection,
  updateSection,
} from './section-file.ts';

type AgentSettings = ConfigSections['agent'];

/** The market-data section also holds the keys that all homes of the user share. */
type Homes = Pick<Roots, 'home' | 'sharedHome'>;

/**
 * Brings the home's data up to this release and reads all sections; a section without a file gets one with its defaults.
 * Processes that load at the same moment take turns. A file that cannot be used is set aside, unless `read` refuses it.
 */
export function loadConfig(
  roots: Omit<Roots, 'appHome'>,
  env: NodeJS.ProcessEnv,
  read: typeof readSection = readSectionOrSetAside,
): Promise<ConfigSections> {
  const lockDir = bootstrapLockDir(roots.home);
  const loadConfigUnlocked = async () => {
    const hasRunBefore = existsSync(resolve(roots.home, 'data/config/_meta.json')); // the migrations write it
    await runMigrations({ ctx: migrationContext(roots.home, roots.launcherRoot) });
    return readConfig(roots, env, { read, hasRunBefore });
  };
  // Loads of this process queue up first: the lock itself is polled for, which keeps no order.
  return inQueue(lockDir, () => withConfigBootstrapLock(loadConfigUnlocked, { lockDir, env }));
}

/** Reads all sections like `loadConfig`, for a process that has loaded them once: the home is up to date by then. */
export async function readConfig(
  { home, sharedHome }: Homes,
  env: NodeJS.ProcessEnv,
  { read = readSection, hasRunBefore = true }: { read?: typeof readSection; hasRunBefore?: boolean } = {},
): Promise<ConfigSections> {
  const stored = await Promise.all(validSections.map((name) => read(name, home)));
  const sections = validSections.map(async (name, index) => {
    const firstSection = () => {
      if (name === 'ports') return defaultSection(name); // a port in its file counts as the owner's choice
      if (name === 'trading') return seedTradingSection(home, hasRunBefore);
      return seedSection(name, home);
    };
    return [name, stored[index] ?? (await firstSection())] as const;
  });
  const config = Object.fromEntries(await Promise.all(sections)) as unknown as ConfigSections;
  await applyGlobalProviderKeys(config.marketData, { home, sharedHome });
  config.trading = await effectiveTradingSettings(config.trading, home);
  config.agent = await effectiveAgentSettings(config.agent, home);
  config.ports.web = parseEnvPort(env['BRIVORA_WEB_PORT']) ?? config.ports.web;
  config.mcp.port = parseEnvPort(env['BRIVORA_MCP_PORT']) ?? config.mcp.port;
  return config;
}

/** The trading section as it counts at this moment: an editor changes the file alone. One that can't be read may have forbidden all orders. */
export async function readTradingSection(home: string, live: ConfigSections['trading']): Promise<ConfigSections['trading']> {
  const stored = await readSection('trading', home).catch(() => ({ ...live, mode: 'readonly' as const }));
  return effectiveTradingSettings(stored ?? live, home);
}

/** The agent section as it counts at this moment. */
export const readAgentSection = async (home: string, live: AgentSettings): Promise<AgentSettings> =>
  effectiveAgentSettings(await readSectionOr('agent', home, live), home);

function parseEnvPort(text: string | undefined): number | undefined {
  const port = Number.parseInt(text ?? '', 10);
  return port >= 1 && port <= 65_535 ? port : undefined;
}

const port = z.number().max(65_535);
/** Stricter than the files' schemas: refuses ports with which the system would not start again. */
const entrySchemas: Partial<Record<SectionName, z.ZodType>> = { ports: z.object({ web: port }), mcp: z.object({ port }) };

/**
 * Replaces a section: fields that `data` leaves out take their defaults, and a masked key means the stored one.
 * Gives the section with its keys in the clear; a section that fails its schema throws the `ZodError` and writes nothing.
 */
export async function writeConfigSection<N extends SectionName>(
  name: N,
  data: unknown,
  { home, sharedHome }: Homes,
): Promise<ConfigSections[N]> {
  const written = await replaceSection(
    name,
    async (stored) => {
      if (name === 'marketData') await applyGlobalProviderKeys(stored as MarketDataConfig, { home, sharedHome });
      const section = sectionSchemas[name].parse(unmaskSecrets(data, stored)) as ConfigSections[N];
      entrySchemas[name]?.parse(section);
      if (name === 'trading') await noteAllowed(tradingPermissions(section as ConfigSections['trading']), home);
      if (name !== 'agent') return section;
      return (await withSealedPermission(section as AgentSettings, home)) as ConfigSections[N];
    },
    home,
  );
  if (name === 'trading') {
    await ownerNotices(home).withdraw((text) => text.includes(sectionPath('trading', home))); // he has chosen, as they ask him to
  }
  if (name === 'marketData') await mirrorProviderKeysToGlobal((written as MarketDataConfig).providerKeys, { home, sharedHome });
  return written;
}

/** The stored section, read anew; the defaults when the file cannot be used. */
export async function readMarketDataConfig({ home, sharedHome }: Homes): Promise<MarketDataConfig> {
  return applyGlobalProviderKeys(await readSectionOr('marketData', home, defaultSection('marketData')), { home, sharedHome });
}

/**
 * The stored section, read anew into the live configuration. While the file is missing or cannot be used, what it held last stays in
 * force: a slip of the owner's pen must not give agents the tools that he has switched off.
 */
export async function readToolsConfig(home: string, config: Pick<ConfigSections, 'tools'>): Promise<ToolsConfig> {
  config.tools = await readSectionOr('tools', home, config.tools);
  return config.tools;
}

/** Changes the list of additional equity vendors; repeated names are dropped. Gives the new list. */
export async function updateExtraVendors(change: (current: string[]) => string[], home: string): Promise<string[]> {
  const { extraVendors } = await updateSection(
    'marketData',
    (section) => ({ ...section, extraVendors: [...new Set(change([...section.extraVendors]))] }),
    home,
  );
  return extraVendors;
}
