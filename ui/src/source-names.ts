// Agents need the names that sources of market data have in the system. Their owner reads those that he knows.
import { sourceNames } from '@corvask/mercalto/source-names.ts';
import { parseBarId } from '../../src/domain/market-data/bars/bar-id.ts';
import { get } from './api.ts';
import { capitalize } from '@corvask/uta-protocol/one-line.ts';
import { plain } from '@corvask/base/plain-words.ts';

export const sourceName = (id: string): string => sourceNames.get(id) ?? id;

/** Who tells these prices: a source of market data, or else an account. */
export function sourceOfBars(barId: string) {
  const { sourceId = '', nativeSymbol = '' } = parseBarId(barId) ?? {};
  return { sourceId, nativeSymbol, isAccount: !sourceNames.has(sourceId) };
}

/** A sentence of the system with the names that the owner knows, and without the code that agents look for at its head. */
export function withSourceNames(sentence: string): string {
  const named = sentence.replace(/^[A-Z_]+: /, '').replace(/[\w+-]+(?:\.[\w+-]+)*/g, sourceName);
  return plain(capitalize(named));
}

/** The same for what went wrong at a source. */
export const getFromSource = <T>(path: string): Promise<T> =>
  get<T>(path).catch((error: Error) => {
    error.message = withSourceNames(error.message);
    throw error;
  });
