// The text with which a page begins: the bridge script of its window, and the toolkit as such a script knows it.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { beginPage, valueCodec } from './page-side.ts';

const bytesToText = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
const textToBytes = (text: string) => new Uint8Array(Buffer.from(text, 'base64'));
export const codec = { bytesToText, textToBytes, ...valueCodec(bytesToText, textToBytes) };

const scripts = new Map<string, string>();
/** The script as it runs in a page: as it was made, or else of its source. */
function scriptOf(path: string): string {
  const source = readFileSync(path, 'utf8');
  if (path.endsWith('.cjs')) return source;
  const known = scripts.get(source);
  if (known !== undefined) return known;
  const { buildSync } = createRequire(import.meta.url)('esbuild') as typeof import('esbuild'); // takes a while, and most have no need of it
  const { outputFiles } = buildSync({ entryPoints: [path], bundle: true, external: ['electron'], format: 'cjs', write: false });
  const code = outputFiles[0]?.text ?? '';
  scripts.set(source, code);
  return code;
}

/** An expression that makes a function like `beginPage`, which needs only the ways to write bytes as text, to post and the address. */
export function pageBeginning(preload: string | undefined): string {
  let source = '';
  try {
    if (preload !== undefined) source = scriptOf(preload);
  } catch (error) {
    source = `throw new Error(${JSON.stringify(String(error))})`;
  }
  return `((bytesToText, textToBytes, post, real) =>
    (${beginPage.toString()})((${valueCodec.toString()})(bytesToText, textToBytes), post, real, (require, location) => {
      const module = { exports: {} };
      const exports = module.exports;
      const process = { platform: ${JSON.stringify(process.platform)}, contextIsolated: true };
${source}
    }))`;
}
