// A Web conversation as the browser shows it, whichever agent it is with.

export type WebSessionPhase = 'starting' | 'idle' | 'working' | 'awaiting-input' | 'compacting' | 'retrying' | 'failed' | 'stopped';

export type WebMessagePart =
  | { type: 'text'; text: string }
  | { type: 'thinking'; thinking: string }
  | { type: 'toolCall'; id: string; name: string; arguments: unknown }
  /** Shown as structured data. */
  | { type: 'data'; value: unknown };

export type WebMessageContent = string | WebMessagePart[];

/** Times are epoch milliseconds; a message out of an agent's own history has one where the agent tells it. */
export type WebSessionMessage =
  | { role: 'user'; content: WebMessageContent; timestamp?: number }
  | { role: 'assistant'; content: WebMessagePart[]; timestamp?: number }
  | { role: 'toolResult'; toolCallId: string; toolName: string; content: WebMessageContent; isError: boolean; timestamp?: number }
  | { role: 'notice'; text: string; timestamp?: number }
  | { role: 'unknown'; value: unknown; timestamp?: number };

export const partsOf = (content: WebMessageContent): WebMessagePart[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content;

export const wordsIn = (content: WebMessageContent): string =>
  partsOf(content)
    .map((part) => (part.type === 'text' ? part.text : ''))
    .join('');

/** A decision that the owner has to take. */
export interface WebSessionRequest {
  /** Unique among the pending ones. */
  id: string;
  /** A tool or command that waits for approval, or a question of the agent. */
  kind: 'permission' | 'question';
  title: string;
  description: string;
  tool?: { name: string; input: unknown };
  options: { id: string; label: string; tone: 'allow' | 'deny' | 'neutral' }[];
  /** A typed answer is accepted; questions only. */
  allowText?: boolean;
  /** The answer is a secret. */
  secret?: boolean;
  createdAt: number;
}

/** Adds what an agent has written or thought. It goes on with the last part when that is of the same kind. */
export function withDelta(parts: readonly WebMessagePart[], type: 'text' | 'thinking', delta: string): WebMessagePart[] {
  const last = parts.at(-1);
  if (last?.type !== type) return [...parts, type === 'text' ? { type, text: delta } : { type, thinking: delta }];
  return [
    ...parts.slice(0, -1),
    last.type === 'text' ? { ...last, text: last.text + delta } : { ...last, thinking: last.thinking + delta },
  ];
}

/** Content whose form is not agreed, such as a tool's result. */
export function partsFromUnknownContent(value: unknown): WebMessageContent {
  if (typeof value === 'string') return value;
  return Array.isArray(value) ? value.map(partOf) : [{ type: 'data', value }];
}

function partOf(entry: unknown): WebMessagePart {
  if (typeof entry === 'string') return { type: 'text', text: entry };
  const { type = 'text', text } = (entry ?? {}) as { type?: unknown; text?: unknown };
  return type === 'text' && typeof text === 'string' ? { type, text } : { type: 'data', value: entry };
}
