interface ParsedVersion {
  core: [major: number, minor: number, patch: number];
  pre: string | null;
}

function parseVersion(text: string): ParsedVersion {
  const plain = text.replace(/^v/, '');
  const dash = plain.indexOf('-');
  const pieces = (dash < 0 ? plain : plain.slice(0, dash)).split('.');
  const number = (index: number) => Number(/^\d+/.exec(pieces[index] ?? '')?.[0] ?? 0);
  return { core: [number(0), number(1), number(2)], pre: dash < 0 ? null : plain.slice(dash + 1) };
}

/** Orders versions as Semantic Versioning does: positive when `a` is the newer one. */
export function compareVersions(a: string, b: string): number {
  const left = parseVersion(a);
  const right = parseVersion(b);
  for (const index of [0, 1, 2] as const) {
    if (left.core[index] !== right.core[index]) return left.core[index] - right.core[index];
  }
  if (left.pre === null || right.pre === null) return Number(left.pre === null) - Number(right.pre === null);
  return comparePrerelease(left.pre.split('.'), right.pre.split('.'));
}

function comparePrerelease(a: string[], b: string[]): number {
  const digits = /^\d+$/;
  for (const [index, left] of a.entries()) {
    const right = b[index];
    if (right === undefined) return 1;
    if (left === right) continue;
    if (digits.test(left) && digits.test(right)) return Number(left) - Number(right);
    if (digits.test(left) !== digits.test(right)) return digits.test(left) ? -1 : 1;
    return left < right ? -1 : 1;
  }
  return a.length - b.length;
}

export const releaseChannelForVersion = (version: string): 'stable' | 'beta' =>
  parseVersion(version).pre?.split('.')[0]?.toLowerCase() === 'beta' ? 'beta' : 'stable';

/** The versions that each channel may bring. */
export const releaseVersions = { stable: /^\d+\.\d+\.\d+$/, beta: /^\d+\.\d+\.\d+-beta(\.[1-9]\d*)?$/ };
