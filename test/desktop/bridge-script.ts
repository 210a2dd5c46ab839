// The text with which a page begins: the bridge script of its window, and the toolkit as such a script knows it.
import { readFileSync } from 'node:fs';
import { transformSync } from 'esbuild';
import { beginPage, valueCodec } from './page-side.ts';

const bytesToText = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
const textToBytes = (text: string) => new Uint8Array(Buffer.from(text, 'base64'));
export const codec = { bytesToText, textToBytes, ...valueCodec(bytesToText, textToBytes) };

/** An expression that makes a function like `beginPage`, which needs only the ways to write bytes as text, to post and the address. */
export function pageBeginning(preload: string | undefined): string {
  let source = '';
  try {
    if (preload !== undefined) source = transformSync(readFileSync(preload, 'utf8'), { loader: 'ts', format: 'cjs' }).code;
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
