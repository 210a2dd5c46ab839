// What agent CLIs say of their models, read as one. Each form stands with its program; these throw when a list is not what it
// should be.
import { filledMembers } from '@corvask/base/filled-members.ts';
import stripAnsi from 'strip-ansi';
import * as z from 'zod';
import {
  asTokenCount,
  discoveredModelSchema,
  isModelReasoningEffort,
  type DiscoveredModel,
  type ModelReasoningEffort,
} from '#src/ai-providers/model-semantics.ts';
import type { ForeignObject } from './agent-json.ts';

type Semantics = NonNullable<DiscoveredModel['semantics']>;
export type Reasoning = NonNullable<Semantics['reasoning']>;

/** The known levels of a list, in its order; undefined when there is no list. */
export function effortsOf(value: unknown): ModelReasoningEffort[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return [...new Set(value.map((effort: unknown) => (effort === 'off' ? 'none' : effort)).filter(isModelReasoningEffort))];
}

const rowsSchema = z.array(z.record(z.string(), z.unknown()));

export const parseNativeModels = (list: unknown, readRow: (row: ForeignObject) => DiscoveredModel): DiscoveredModel[] =>
  z.array(discoveredModelSchema).parse(rowsSchema.parse(list).map(readRow));

/** A model that its program knows by the provider's name before its own. */
export interface ProviderModel {
  row: ForeignObject;
  provider: unknown;
  contextWindow: unknown;
  maxOutputTokens: unknown;
  reasoning: unknown;
  efforts: ModelReasoningEffort[] | undefined;
}

const namedRow = z.object({ id: z.string().min(1), name: z.string().optional(), selector: z.string().optional().catch(undefined) });

export function providerModel({ row, provider: given, reasoning: flag, efforts, ...sizes }: ProviderModel): DiscoveredModel {
  const { id: rowId, name, selector } = namedRow.parse(row);
  const provider = z.string().min(1).parse(given);
  const id = selector ?? `${provider}/${rowId}`;
  const semantics: Semantics = filledMembers({
    contextWindow: asTokenCount(sizes.contextWindow),
    maxOutputTokens: asTokenCount(sizes.maxOutputTokens),
    reasoning: reasoningOf(typeof flag === 'boolean' ? flag : undefined, efforts),
  });
  return { id, label: name === undefined ? id : `${name} (${provider})`, ...(Object.keys(semantics).length > 0 && { semantics }) };
}

function reasoningOf(supported: boolean | undefined, efforts: ModelReasoningEffort[] | undefined): Reasoning | undefined {
  if (supported === false) return { supported, mode: 'none', efforts: [] };
  if (supported === undefined && efforts === undefined) return undefined;
  return { ...(supported && { supported }), ...(efforts && { efforts }) };
}

export const linesOf = (output: string): string[] => stripAnsi(output).split(/\r?\n/);

/** Of programs that print a line for each model. The form, of a line without the blanks around it, gives its id and perhaps its label. */
export function parseNativeModelText(output: string, form: RegExp): DiscoveredModel[] {
  const models = linesOf(output).flatMap((line) => {
    const [, id, label = id] = form.exec(line.trim()) ?? [];
    return id === undefined || label === undefined ? [] : [{ id, label: label.replace(/ \((?:current, )?default\)$/, '') }];
  });
  return z.array(discoveredModelSchema).nonempty().parse(models);
}
