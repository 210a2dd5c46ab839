import type { z } from 'zod';
import type { InboxAuthor } from './inbox-store.ts';

export interface ToolCallOptions {
  toolCallId: string;
  messages: readonly unknown[];
  /** Aborts when the caller has gone and no longer waits for the answer. */
  signal?: AbortSignal | undefined;
  /** The agent that calls, as others are told of it. The owner's own calls have none. */
  by?: string | undefined;
  /** The caller wants a short answer. Only then may a tool leave out what was asked for, and it says so in its answer. */
  isShort?: boolean | undefined;
  /** The caller waits no longer than so many milliseconds: a tool that waits for an agent answers before, and the work goes on. */
  maxWaitMs?: number | undefined;
  /** Told once when the call has waited for a Session for a while that is in use. */
  onSessionInUse?: (() => void) | undefined;
  /** Told of each commit that the call puts before the owner, so that it is known later who has decided on the trade. */
  onCommit?: ((commit: { accountId: string; hash: string }) => void) | undefined;
  /** Signs what a call leaves in the Inbox. */
  author?: InboxAuthor | undefined;
}

/** What agents can call: named arguments, checked by the schema, in; any value that has a JSON form out. */
export interface Tool<Shape extends z.ZodRawShape = z.ZodRawShape> {
  description?: string;
  inputSchema: z.ZodObject<Shape>;
  /** Its answer is never shortened: a part of it, taken for all, would cost money. */
  isNeverShortened?: true;
  execute(args: z.output<z.ZodObject<Shape>>, options: ToolCallOptions): unknown;
}

/** Gives a tool the argument types of its schema. */
export const defineTool = <Shape extends z.ZodRawShape>(definition: Tool<Shape>): Tool => definition;

export interface ToolListing {
  name: string;
  group: string;
  description: string;
}

/** The tools that need no workspace, in the order in which their names were first registered. */
export class ToolCenter {
  readonly #tools = new Map<string, { tool: Tool; group: string }>();
  readonly #readDisabled: () => Promise<readonly string[]>;

  /** `readDisabled` gives the names that MCP clients are not to see; it is asked at each listing. */
  constructor(readDisabled: () => Promise<readonly string[]>) {
    this.#readDisabled = readDisabled;
  }

  register(tools: Readonly<Record<string, Tool>>, group: string): void {
    for (const [name, added] of Object.entries(tools)) this.#tools.set(name, { tool: added, group });
  }

  get = (name: string): Tool | undefined => this.#tools.get(name)?.tool;
  getGroup = (name: string): string | undefined => this.#tools.get(name)?.group;
  list = (): string[] => [...this.#tools.keys()];

  getInventory(): ToolListing[] {
    return Array.from(this.#tools, ([name, entry]) => ({
      name,
      group: entry.group,
      description: (entry.tool.description ?? '').slice(0, 200),
    }));
  }

  async getMcpTools(): Promise<Map<string, Tool>> {
    const disabled = new Set(await this.#readDisabled());
    return new Map([...this.#tools].filter(([name]) => !disabled.has(name)).map(([name, entry]) => [name, entry.tool]));
  }
}
