// What Pi keeps for its user: one directory for all projects, with the provider list, the logins and the trusted projects.
import { asRecord, ownValue } from '@corvask/base/is-record.ts';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { writeJson } from '@corvask/base/json-file.ts';
import { readText } from '@corvask/base/read-text.ts';
import { filledVariable } from '#src/core/runtime-profile.ts';
import { canonicalPath } from '@corvask/base/canonical-path.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import { expandHome, userHome } from '../launch/user-paths.ts';
import { parseRecord } from './config-file.ts';
import { parseObject, type ForeignObject } from './agent-json.ts';
import { PI_PROVIDER_NAME_PREFIX } from './pi-provider.ts';

export function resolvePiAgentDir(env: NodeJS.ProcessEnv): string {
  const chosen = filledVariable(env, 'PI_CODING_AGENT_DIR');
  return chosen === undefined ? join(userHome(env), '.pi/agent') : expandHome(chosen, env);
}

/** A JSON file of the user's that holds an object, undefined when there is none. `label` names it in messages. */
const readJsonRecord = async (path: string, label: string): Promise<ForeignObject | undefined> =>
  parseRecord(await readText(path), label, path);

async function writeJsonAtomic(path: string, value: unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await writeJson(path, value, { mode: 0o600 });
}

const modelsFile = (agentDir: string): string => join(agentDir, 'models.json');

export function providersObject({ providers = {} }: ForeignObject, path: string): ForeignObject {
  const entries = asRecord(providers);
  if (entries === undefined) throw new Error(`Pi models.json providers must be an object: ${path}`);
  return entries;
}

/** An entry of the user's provider list. */
export async function readGlobalProvider(agentDir: string, id: string): Promise<ForeignObject | undefined> {
  const path = modelsFile(agentDir);
  const models = await readJsonRecord(path, 'Pi models.json');
  return models && asRecord(providersObject(models, path)[id]);
}

/** Takes an entry of the system's own out of the user's provider list. Never fails: a list that cannot be used stays as it is. */
export async function removeGlobalProvider(agentDir: string, id: string): Promise<void> {
  const path = modelsFile(agentDir);
  await inFileQueue(path, async () => {
    const models = await readJsonRecord(path, 'Pi models.json');
    if (models === undefined) return;
    const { [id]: entry, ...providers } = providersObject(models, path);
    const name = asRecord(entry)?.['name'];
    if (typeof name !== 'string' || !name.startsWith(PI_PROVIDER_NAME_PREFIX)) return;
    await writeJsonAtomic(path, { ...models, providers });
  }).catch(() => undefined);
}

/** Adds to a file of the user's what it lacks; what it has stays. */
export async function mergeJsonMissing(path: string, label: string, source: ForeignObject): Promise<void> {
  await inFileQueue(path, async () => {
    const own = (await readJsonRecord(path, label)) ?? {};
    const merged = withMissing(own, source);
    if (Object.keys(merged).length > Object.keys(own).length) await writeJsonAtomic(path, merged);
  });
}

/** The same for the provider list, provider by provider. */
export async function addMissingProviders(agentDir: string, { providers, ...source }: ForeignObject & { providers: ForeignObject }) {
  const path = modelsFile(agentDir);
  await inFileQueue(path, async () => {
    const own = (await readJsonRecord(path, 'Pi models.json')) ?? {};
    await writeJsonAtomic(path, { ...withMissing(own, source), providers: withMissing(providersObject(own, path), providers) });
  });
}

const withMissing = (own: ForeignObject, source: ForeignObject): ForeignObject => ({
  ...own,
  ...Object.fromEntries(Object.entries(source).filter(([key]) => !Object.hasOwn(own, key))),
});

/**
 * Lets Pi trust a project that it has no decision for, since its question can't be answered in a run without a terminal.
 * A trust file that is not as Pi writes it stays as it is.
 */
export async function syncPiProjectTrust(cwd: string, agentDir: string): Promise<void> {
  const path = join(agentDir, 'trust.json');
  const project = canonicalPath(cwd);
  await inFileQueue(path, async () => {
    const text = await readText(path);
    const decisions = text === undefined ? {} : parseObject(text);
    if (decisions === undefined || !Object.values(decisions).every((value) => value === null || typeof value === 'boolean')) return;
    if (nearestPiTrustDecision(decisions, project) !== undefined) return;
    const entries = Object.entries({ ...decisions, [project]: true });
    await writeJsonAtomic(path, Object.fromEntries(entries.toSorted(([a], [b]) => a.localeCompare(b))));
  });
}

/** The decision for a directory or, without one, for the nearest directory around it. */
function nearestPiTrustDecision(decisions: ForeignObject, directory: string): boolean | undefined {
  const decision = ownValue(decisions, directory);
  if (typeof decision === 'boolean') return decision;
  const parent = dirname(directory);
  return parent === directory ? undefined : nearestPiTrustDecision(decisions, parent);
}
