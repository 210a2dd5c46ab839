// The command lines in the texts that ship for agents, read as a shell would.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export const repositoryRoot = join(import.meta.dirname, '..');
const binaries = /^(nerith|nerith-workspace|nerith-uta|helmspar)$/;

export interface ShippedCommand {
  file: string;
  line: string;
  /** For example `nerith-uta order place`. */
  command: string;
  flags: [name: string, value: string | undefined][];
}

/** All Markdown files below a directory of the repository. */
export const shippedTexts = (directory: string): string[] =>
  readdirSync(join(repositoryRoot, directory), { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.md'))
    .map((name) => join(directory, name))
    .toSorted();

/** Each command in a code block or between backticks that names a group and a verb. */
export function shippedCommands(file: string): ShippedCommand[] {
  const text = readFileSync(join(repositoryRoot, file), 'utf8');
  const blocks = [...text.matchAll(/^( *)```sh\n(.*?)^ *```/gms)].flatMap(([, indent = '', block = '']) => commandLines(block, indent));
  const spans = [...text.replaceAll(/^ *```.*?^ *```/gms, '').matchAll(/`([^`\n]+)`/g)].map(([, span = '']) => span);
  return [...blocks, ...spans].flatMap((line) => {
    const [binary = '', group = '', verb = '', ...rest] = words(line);
    if (!binaries.test(binary) || !/^[a-z]/.test(verb)) return [];
    const flags: ShippedCommand['flags'] = [];
    for (const word of rest) {
      const last = flags.at(-1);
      if (word.startsWith('--')) flags.push([word.slice(2), undefined]);
      else if (last && last[1] === undefined) last[1] = word;
      else throw new Error(`${file}: "${word}" belongs to no flag in: ${line}`);
    }
    return [{ file, line, command: `${binary} ${group} ${verb}`, flags }];
  });
}

/** A quoted text may go over several lines. */
function commandLines(block: string, indent: string): string[] {
  const lines: string[] = [];
  let open = '';
  for (const line of block.split('\n').map((one) => (one.startsWith(indent) ? one.slice(indent.length) : one))) {
    open = open ? `${open}\n${line}` : line;
    if (open.startsWith('#')) open = '';
    else if ((open.match(/'/g)?.length ?? 0) % 2 === 0) {
      lines.push(...open.split(' && '));
      open = '';
    }
  }
  return lines;
}

const words = (line: string): string[] =>
  [...line.matchAll(/(?:'([^']*)'|"((?:[^"\\]|\\.)*)"|([^\s'"]+))/g)].map(([, single, double, plain]) => single ?? double ?? plain ?? '');
