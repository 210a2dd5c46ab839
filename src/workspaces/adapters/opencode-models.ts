/*
 * Asks opencode for its models and reads them from output that mixes other lines with JSON
 * objects. The objects are first cut out of the text by their brace lines, then mapped row by row
 * to the shared model shape. Output that breaks off or holds no object is an error, so it cannot
 * pass for an empty list.
 */
import { membersOf } from '@corvask/base/is-record.ts';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import type { AgentModels } from '../launch/native-models.ts';
import { effortsOf, linesOf, providerModel, parseNativeModels } from './model-rows.ts';

export const opencodeModels: AgentModels = {
  createQuery: () => ({ args: ['models', '--verbose'], parse: (output) => readOpencodeModels(readBlocks(linesOf(output))) }),
};

export const readOpencodeModels = (list: unknown): DiscoveredModel[] =>
  parseNativeModels(list, (row) => {
    const { context: contextWindow, output: maxOutputTokens } = membersOf(row['limit']);
    const { reasoning } = membersOf(row['capabilities']);
    // Missing variants leave the efforts undefined, that is unknown, while an empty object is
    // passed on as a list of no names.
    const efforts = row['variants'] === undefined ? undefined : effortsOf(Object.keys(membersOf(row['variants'])));
    return providerModel({ row, provider: row['providerID'], contextWindow, maxOutputTokens, reasoning, efforts });
  });

/** The JSON objects, between other lines, whose first and last lines are a brace alone. */
function readBlocks(lines: readonly string[]): unknown[] {
  const blocks: unknown[] = [];
  let blockLines: string[] | undefined;
  for (const line of lines) {
    // Opening comes before the push, so the brace becomes part of the block. Braces of nested
    // objects are indented and therefore neither open nor close one.
    if (line === '{') blockLines ??= [];
    blockLines?.push(line);
    if (line !== '}' || blockLines === undefined) continue;
    blocks.push(JSON.parse(blockLines.join('\n')));
    blockLines = undefined;
  }
  // Fails when a block was never closed or when there was text but no block. Blank output passes
  // and gives an empty list.
  if (blockLines !== undefined || (blocks.length === 0 && lines.some((line) => line.trim() !== '')))
    throw new Error('no whole list of models');
  return blocks;
}
