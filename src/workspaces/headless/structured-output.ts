// What an agent said and did in a headless run, made of the events that its adapter finds in its output. All of it is bounded.
import type { CliAdapter, HeadlessOutputEvent } from '../cli-adapter.ts';

const MAX_BLOCKS = 300;
const MAX_TEXT_CHARS = 65_536;
const MAX_TOOL_VALUE_CHARS = 8192;
const CUT_SUFFIX = '… (truncated)';

export interface TextBlock {
  type: 'text';
  text: string;
}

export interface ErrorBlock {
  type: 'error';
  message: string;
}

export interface ToolBlock {
  type: 'tool';
  id: string;
  name: string;
  status: 'running' | 'completed' | 'failed';
  /** The input and output of the tool; a text where the value was too large. */
  input?: unknown;
  output?: unknown;
}

export type OutputBlock = TextBlock | ErrorBlock | ToolBlock;

/** Everything up to one moment, in order. It is stored beside the logs of a run, and shown. */
export interface HeadlessStructuredOutput {
  schemaVersion: 1;
  /** The reply so far; null until there is one. */
  assistantText: string | null;
  blocks: readonly OutputBlock[];
  metrics: { textBlocks: number; toolCalls: number; toolFailures: number };
  /** Something is missing: there were too many blocks, or the output was cut before it was read. */
  truncated: boolean;
}

/** The changes of one step of a run. Their cost doesn't grow with the length of the run. */
export interface RunStep {
  /** Blocks that are new or other than they were at the last step. */
  changedBlocks: readonly OutputBlock[];
  assistantText: string | null;
  /** What the agent waits for; undefined while it goes on. */
  waitsFor: string | undefined;
  /** Everything up to now; making it takes longer. */
  output: () => HeadlessStructuredOutput;
}

export class HeadlessOutputAccumulator {
  /** A block that changes is replaced, so that earlier snapshots stay as they were. */
  readonly #blocks: OutputBlock[] = [];
  readonly #toolIndexes = new Map<string, number>();
  /** Since the last step. */
  readonly #changedIndexes = new Set<number>();
  #assistantText: string | null = null;
  #truncated = false;
  #waitsFor: string | undefined;

  add(events: readonly HeadlessOutputEvent[]): void {
    for (const event of events) {
      this.#waitsFor = event.type === 'waiting' ? event.reason : undefined;
      if (event.type === 'text') this.#addText(event.delta ? event.text : event.text.trim(), event.delta === true);
      else if (event.type === 'error') this.#addError(clipText(event.message.trim(), MAX_TOOL_VALUE_CHARS));
      else if (event.type !== 'waiting') this.#addTool(event);
    }
  }

  /** For agents whose reply is found apart from the events. */
  setAssistantText(text: string): void {
    this.#assistantText = clipText(text.trim()) || this.#assistantText;
  }

  /** Marks that the output was cut before it got here. */
  markSourceTruncated(): void {
    this.#truncated = true;
  }

  /** The changes since the last call. */
  nextStep(runStillActive = false): RunStep {
    if (!runStillActive) for (const [index, block] of this.#blocks.entries()) if (isRunning(block)) this.#changedIndexes.add(index);
    const changed = Array.from(this.#changedIndexes, (index) => this.#blocks[index]).filter((block) => block !== undefined);
    this.#changedIndexes.clear();
    return {
      changedBlocks: runStillActive ? changed : changed.map(failedIfRunning),
      assistantText: this.#assistantText,
      waitsFor: this.#waitsFor,
      output: () => this.snapshot(runStillActive),
    };
  }

  /** Once the run is over, a tool that never finished has failed. */
  snapshot(runStillActive = false): HeadlessStructuredOutput {
    const blocks = runStillActive ? [...this.#blocks] : this.#blocks.map(failedIfRunning);
    const tools = blocks.filter((block) => block.type === 'tool');
    return {
      schemaVersion: 1,
      assistantText: this.#assistantText,
      blocks,
      metrics: {
        textBlocks: blocks.filter(({ type }) => type === 'text').length,
        toolCalls: tools.length,
        toolFailures: tools.filter(({ status }) => status === 'failed').length,
      },
      truncated: this.#truncated,
    };
  }

  #addText(text: string, goesOn: boolean): void {
    if (text === '') return;
    const piece = clipText(text);
    const last = this.#blocks.at(-1);
    if (goesOn && last?.type === 'text') {
      this.#assistantText = clipText((this.#assistantText ?? '') + piece);
      this.#set(this.#blocks.length - 1, { type: 'text', text: clipText(last.text + piece) });
      return;
    }
    this.#assistantText = piece;
    if (last?.type !== 'text' || last.text !== piece) this.#append({ type: 'text', text: piece });
  }

  #addError(message: string): void {
    const last = this.#blocks.at(-1);
    if (message !== '' && !(last?.type === 'error' && last.message === message)) this.#append({ type: 'error', message });
  }

  #addTool(event: Extract<HeadlessOutputEvent, { id: string }>): void {
    const { type, id, name } = event;
    const index = this.#toolIndexes.get(id);
    const toolBlock = index === undefined ? undefined : (this.#blocks[index] as ToolBlock);
    let block: ToolBlock;
    if (type === 'tool-start') {
      block = { ...toolBlock, type: 'tool', id, name: name || 'Tool', status: 'running' };
      if (event.input !== undefined) block.input = boundedValue(event.input);
    } else {
      block = { type: 'tool', id, name: name || toolBlock?.name || 'Tool', status: event.isError ? 'failed' : 'completed' };
      if (toolBlock?.input !== undefined) block.input = toolBlock.input;
      if (event.output !== undefined) block.output = boundedValue(event.output);
    }
    if (index !== undefined) this.#set(index, block);
    else if (this.#append(block)) this.#toolIndexes.set(id, this.#blocks.length - 1);
  }

  /** Without room, the agent's newest word takes the last place: by it is told whether the run has failed, and pieces go on joining it. */
  #append(block: OutputBlock): boolean {
    const fits = this.#blocks.length < MAX_BLOCKS;
    if (!fits) this.#truncated = true;
    if (!fits && block.type === 'tool') return false;
    const index = fits ? this.#blocks.length : MAX_BLOCKS - 1;
    const displaced = this.#blocks[index];
    if (displaced?.type === 'tool') this.#toolIndexes.delete(displaced.id);
    this.#set(index, block);
    return true;
  }

  #set(index: number, block: OutputBlock): void {
    this.#blocks[index] = block;
    this.#changedIndexes.add(index);
  }
}

const isRunning = (block: OutputBlock): block is ToolBlock => block.type === 'tool' && block.status === 'running';
const failedIfRunning = (block: OutputBlock): OutputBlock => (isRunning(block) ? { ...block, status: 'failed' } : block);

/** Cuts a text that is too long and says so; one that was cut stays as it is, whatever is added to it. */
function clipText(text: string, max = MAX_TEXT_CHARS): string {
  return text.length <= max ? text : `${text.slice(0, max)}\n${CUT_SUFFIX}`;
}

function boundedValue(value: unknown): unknown {
  if (typeof value === 'string') return clipText(value, MAX_TOOL_VALUE_CHARS);
  let json: string;
  try {
    json = JSON.stringify(value);
  } catch {
    return '(nested too deeply to be shown)';
  }
  return json.length <= MAX_TOOL_VALUE_CHARS ? value : json.slice(0, MAX_TOOL_VALUE_CHARS) + CUT_SUFFIX;
}

/** The same made from the raw output of a run. */
export function parseHeadlessOutputText({
  text,
  decoders = {},
  sourceTruncated = false,
}: {
  text: string;
  decoders?: Pick<CliAdapter, 'extractHeadlessOutputEvents' | 'extractHeadlessAssistantText'>;
  sourceTruncated?: boolean;
}): HeadlessStructuredOutput {
  const output = new HeadlessOutputAccumulator();
  if (sourceTruncated) output.markSourceTruncated();
  for (const line of text.split('\n').map((each) => each.trim())) {
    if (line === '') continue;
    output.add(decoders.extractHeadlessOutputEvents?.(line) ?? []);
    output.setAssistantText(decoders.extractHeadlessAssistantText?.(line) ?? '');
  }
  return output.snapshot();
}
