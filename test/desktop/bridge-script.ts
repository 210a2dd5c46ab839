// The text with which a page begins: the bridge script of its window, and the toolkit as such a script knows it.
import { readFileSync } from 'node:fs';
import { transformSync } from 'esbuild';
import { bridgeSide, valueCodec } from './page-side.ts';

const bytesToText = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
const textToBytes = (text: string) => new Uint8Array(Buffer.from(text, 'base64'));
export const codec = { bytesToText, textToBytes, ...valueCodec(bytesToText, textToBytes) };

/** A function of the page: it takes the ways to write bytes as text and back, the way out, and the platform's name. */
export function bridgeScript(path: string | undefined) {
  // Bridge scripts import nothing but the toolkit.
  const source =
    path === undefined ? '' : transformSync(readFileSync(path, 'utf8'), { loader: 'ts', format: 'cjs', sourcefile: path }).code;
  return {
    path,
    script: `(function (bytesToText, textToBytes, post, platform) {
      const { electron, receive } = (${bridgeSide.toString()})((${valueCodec.toString()})(bytesToText, textToBytes), post);
      const require = (name) => {
        if (name === 'electron') return electron;
        throw new Error('A bridge script can only import the toolkit, not ' + name);
      };
      try {
        (function (exports, require, module, process) {${source}
        })({}, require, { exports: {} }, { platform, contextIsolated: true });
      } catch (failure) {
        return { receive, failure };
      }
      return { receive };
    })`,
  };
}
