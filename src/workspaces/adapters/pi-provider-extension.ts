// The extension that stands in a workspace bound to a provider of its own. Pi loads it by itself; it registers what the state
// file beside it says.
import { hash } from 'node:crypto';
import { join } from 'node:path';
import { readWorkspaceFile, removeWorkspaceFile, writeWorkspaceFile } from '../workspace-files.ts';
import { PI_NO_KEY, PI_OFFICIAL_ENDPOINTS } from './pi-provider.ts';

/** How the files of a project that Pi reads are written: private, and where the owner linked them to. */
export const PI_FILE = { mode: 0o600, directoryMode: 0o700, throughLink: true } as const;

const PI_PROVIDER_EXTENSION_PATH = '.pi/extensions/brivora-provider.ts';

/** Any change of this text replaces the copies in workspaces, except edited ones. Pi wants complete providers, and "$$" for a "$" in a key. */
const PI_PROVIDER_EXTENSION_SOURCE = `// Managed by Brivora. Changes may be replaced by the Workspace AI settings.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const endpoints = ${JSON.stringify(PI_OFFICIAL_ENDPOINTS, null, 2)};
const unknownModel = {
  reasoning: false,
  input: ['text'],
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  contextWindow: 128000,
  maxTokens: 16384,
};

export default function registerWorkspaceProvider(pi) {
  const file = join(process.cwd(), '.pi', 'brivora-provider.json');
  const { version, providerId, provider } = JSON.parse(readFileSync(file, 'utf8'));
  if (version !== 2) return;
  if (typeof providerId !== 'string' || typeof provider !== 'object' || provider === null || Array.isArray(provider)) {
    throw new Error('Invalid Brivora Pi provider state: ' + file);
  }
  const literal = (key) => key.split('$').join('$$');
  const complete = { ...provider };
  if (provider.headers) {
    complete.headers = Object.fromEntries(Object.entries(provider.headers).map(([name, value]) => [name, literal(value)]));
  }
  if (provider.apiKey) complete.apiKey = literal(provider.apiKey);
  if (provider.models) {
    const [, token] = /^bearer\\s+(.+)$/i.exec(complete.headers?.Authorization ?? '') ?? [];
    complete.baseUrl ??= endpoints[provider.api];
    complete.apiKey ??= token ?? '${PI_NO_KEY}';
    complete.models = provider.models.map((model) => ({ name: model.id, ...unknownModel, ...model }));
  }
  pi.registerProvider(providerId, complete);
}
`;

export const extensionDigest = (text = PI_PROVIDER_EXTENSION_SOURCE): string => hash('sha256', text);

/** A binding knows the extension that was written with it. */
type Recorded = { extensionSha256: string } | undefined;

type Extension = 'missing' | 'current' | 'older' | 'edited';

async function findExtension(cwd: string, state: Recorded): Promise<Extension> {
  const text = await readWorkspaceFile(cwd, PI_PROVIDER_EXTENSION_PATH).catch(() => null);
  if (text === null) return 'edited'; // a link out of the workspace, or no file at all
  if (text === undefined) return 'missing';
  if (text === PI_PROVIDER_EXTENSION_SOURCE) return 'current';
  return state?.extensionSha256 === extensionDigest(text) ? 'older' : 'edited';
}

/** Puts the current text in place; throws, with nothing written, when the user edited the file. */
export async function ensureProviderExtension(cwd: string, state: Recorded): Promise<void> {
  const extension = await findExtension(cwd, state);
  if (extension === 'edited') throw new Error(`Refusing to overwrite user-edited Pi extension: ${join(cwd, PI_PROVIDER_EXTENSION_PATH)}`);
  if (extension === 'current') return;
  await writeWorkspaceFile(cwd, PI_PROVIDER_EXTENSION_PATH, PI_PROVIDER_EXTENSION_SOURCE, PI_FILE);
}

/** Gives false, and leaves the file, when the user edited it. */
export async function removeProviderExtension(cwd: string, state: Recorded): Promise<boolean> {
  const extension = await findExtension(cwd, state);
  if (extension === 'edited') return false;
  await removeWorkspaceFile(cwd, PI_PROVIDER_EXTENSION_PATH);
  return true;
}
