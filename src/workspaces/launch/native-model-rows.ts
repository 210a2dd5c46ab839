// What agent CLIs say of their models, each in its own form, read as one. Throws when a list is not what it should be.
import { isRecord } from '@corvask/base/is-record.ts';
import stripAnsi from 'strip-ansi';
import * as z from 'zod';
import {
  asTokenCount,
  discoveredModelSchema,
  isModelReasoningEffort,
  type DiscoveredModel,
  type ModelReasoningEffort,
} from '#src/ai-providers/model-semantics.ts';

type Row = Record<string, unknown>;
type Semantics = NonNullable<DiscoveredModel['semantics']>;
type Reasoning = NonNullable<Semantics['reasoning']>;

/**
 * Anything that is no object reads as an empty one, so a lookup in it gives undefined instead of
 * throwing.
 */
const asObject = (value: unknown): Row => (isRecord(value) ? value : {});

/** The known levels of a list, in its order; undefined when there is no list. */
function effortsOf(value: unknown): ModelReasoningEffort[] | undefined {
  if (!Array.isArray(value)) return undefined;
  // `off` is renamed before the filter, and duplicates go last: `off, high, huge, high` becomes
  // `none, high`.
  return [...new Set(value.map((effort: unknown) => (effort === 'off' ? 'none' : effort)).filter(isModelReasoningEffort))];
}

const rowsSchema = z.array(z.record(z.string(), z.unknown()));

/**
 * The list is checked twice: first that it holds objects, then that the models made from them fit
 * the shared schema. One bad row makes the whole call throw, so a caller never gets part of a
 * list.
 */
export function parseNativeModels(kind: string, list: unknown): DiscoveredModel[] {
  // Any kind other than these two, even an unknown one, is read as a generic row.
  const read = kind === 'claude' ? readClaudeRow : kind === 'codex' ? readCodexRow : (row: Row) => readGenericRow(kind, row);
  return z.array(discoveredModelSchema).parse(rowsSchema.parse(list).map(read));
}

/**
 * Parsing drops keys that aren't listed here, so the effort fields are read from the raw row
 * instead.
 */
const claudeRow = z.object({ value: z.string().min(1), displayName: z.string().optional() });

function readClaudeRow(row: Row): DiscoveredModel {
  const { value: id, displayName } = claudeRow.parse(row);
  // A list goes before the flag. An empty list says that there are no levels, undefined that
  // nothing was told, and the two must stay apart.
  const efforts = effortsOf(row['supportedEffortLevels']) ?? (row['supportsEffort'] === false ? [] : undefined);
  const reasoning: Reasoning = {
    ...(row['supportsAdaptiveThinking'] === true && { supported: true, mode: 'adaptive' }),
    ...(efforts && { efforts }),
  };
  return { id, label: displayName ?? id, ...(Object.keys(reasoning).length > 0 && { semantics: { reasoning } }) };
}

const codexRow = z.object({ model: z.string().min(1), displayName: z.string().optional() });

function readCodexRow(row: Row): DiscoveredModel {
  const { model: id, displayName } = codexRow.parse(row);
  const levels = row['supportedReasoningEfforts'];
  const efforts = effortsOf(Array.isArray(levels) ? levels.map((level) => asObject(level)['reasoningEffort']) : undefined);
  // Wrapped in a list of one, the default gets the same renaming and filter as the levels; an
  // unknown one leaves nothing.
  const [defaultEffort] = effortsOf([row['defaultReasoningEffort']]) ?? [];
  // A default is kept only when it is among the levels: `low` with an empty list is dropped. An
  // empty list itself is kept, since an array is truthy.
  const reasoning: Reasoning = {
    ...(efforts && { efforts }),
    ...(defaultEffort && efforts?.includes(defaultEffort) && { defaultEffort }),
  };
  return { id, label: displayName ?? id, semantics: { reasoning } };
}

const genericRow = z.object({
  id: z.string().min(1),
  name: z.string().optional(),
  provider: z.string().optional(),
  providerID: z.string().optional(),
});

function readGenericRow(kind: string, row: Row): DiscoveredModel {
  const { id: rowId, name, ...named } = genericRow.parse(row);
  const opencode = kind === 'opencode';
  const provider = opencode ? named.providerID : named.provider;
  if (!provider) throw new Error('a model without a provider');
  // Without a selector, provider and id are joined: `p` and `a` give `p/a`.
  const id = typeof row['selector'] === 'string' ? row['selector'] : `${provider}/${rowId}`;

  const limit = asObject(row['limit']);
  const contextWindow = asTokenCount(opencode ? limit['context'] : row['contextWindow']);
  const maxOutputTokens = asTokenCount(opencode ? limit['output'] : row['maxTokens']);
  // A flag that is no boolean counts as not told, which differs from false.
  const flag = opencode ? asObject(row['capabilities'])['reasoning'] : row['reasoning'];
  const reasoning = reasoningOf(typeof flag === 'boolean' ? flag : undefined, genericEfforts(kind, row));
  // A count of 0 is left out just like a missing one.
  const semantics: Semantics = {
    ...(contextWindow && { contextWindow }),
    ...(maxOutputTokens && { maxOutputTokens }),
    ...(reasoning && { reasoning }),
  };
  return { id, label: name === undefined ? id : `${name} (${provider})`, ...(Object.keys(semantics).length > 0 && { semantics }) };
}

/**
 * A plain false overrides any levels the row lists. With neither a flag nor levels there is no
 * reasoning entry at all.
 */
function reasoningOf(supported: boolean | undefined, efforts: ModelReasoningEffort[] | undefined): Reasoning | undefined {
  if (supported === false) return { supported, mode: 'none', efforts: [] };
  if (supported === undefined && efforts === undefined) return undefined;
  return { ...(supported && { supported }), ...(efforts && { efforts }) };
}

function genericEfforts(kind: string, row: Row): ModelReasoningEffort[] | undefined {
  if (kind === 'omp') return effortsOf(row['thinking']);
  // The names of the variants are the candidates: `high` and `fast` give only `high`, as `fast` is
  // no known level.
  if (kind === 'opencode') return row['variants'] === undefined ? undefined : effortsOf(Object.keys(asObject(row['variants'])));
  if (kind !== 'pi' || row['reasoning'] !== true) return undefined;
  const levels = asObject(row['thinkingLevelMap']);
  // For the weaker levels only an explicit `null` removes one, so a missing map offers `off` to
  // `high`.
  const offered = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'].filter((level) =>
    // The strongest two exist only for models that name them.
    level === 'xhigh' || level === 'max' ? (levels[level] ?? null) !== null : levels[level] !== null,
  );
  return effortsOf(offered);
}

/** Of lines without the blanks around them. */
const lineForms: Record<string, RegExp> = {
  cursor: /^([\w./:[\]-]+) - (.+)$/,
  grok: /^[-*] ([\w./:-]+)(?:\s+\(default\))?$/,
};
/**
 * Used for kinds without an entry in `lineForms`, on the line as it stands, untrimmed.
 */
const tabbedLine = /^([\w./:-]+)\t(.+)$/;

/** For agents that print their models as text; "opencode" prints JSON objects between other lines. */
export function parseNativeModelText(kind: string, output: string): DiscoveredModel[] {
  const lines = stripAnsi(output).split(/\r?\n/);
  if (kind === 'opencode') return parseNativeModels(kind, readBlocks(lines));
  const form = lineForms[kind];
  const models = lines.flatMap((line) => {
    // A form with one group captures no label, so the id stands in for it. A line that doesn't
    // match gives no id and is skipped.
    const [, id, label = id] = (form === undefined ? tabbedLine.exec(line) : form.exec(line.trim())) ?? [];
    return id === undefined || label === undefined ? [] : [{ id, label: label.replace(/ \((?:current, )?default\)$/, '') }];
  });
  // Text in which no line matches, such as a request to log in, throws here instead of passing for
  // an empty list.
  return z.array(discoveredModelSchema).nonempty().parse(models);
}

/** The JSON objects whose first and last lines are a brace alone. */
function readBlocks(lines: readonly string[]): unknown[] {
  const blocks: unknown[] = [];
  let open: string[] | undefined;
  for (const line of lines) {
    // A second lone brace inside an open block doesn't restart it; the line is added like any
    // other.
    if (line === '{') open ??= [];
    open?.push(line);
    if (line !== '}' || open === undefined) continue;
    blocks.push(JSON.parse(open.join('\n')));
    open = undefined;
  }
  // Blank output gives an empty list. A block that never closes, or text without any block,
  // throws.
  if (open !== undefined || (blocks.length === 0 && lines.some((line) => line.trim() !== ''))) throw new Error('no whole list of models');
  return blocks;
}
