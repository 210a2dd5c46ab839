// What a Web conversation's host and the protocols of the agents share: a protocol gets one context and is one transport.
import type { Readable, Writable } from 'node:stream';
import type { Clock } from '@corvask/base/clock.ts';
import type { ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { AdapterCapabilities } from '../cli-adapter.ts';
import type { WebSessionPhase } from './web-message.ts';
import type { WebSessionState } from './web-session-state.ts';

export type WebWire = NonNullable<AdapterCapabilities['web']>['wire'];

/** One start of a Web conversation. */
export interface WebSessionInput {
  /** The Session's row in the roster; one has at most one live Web conversation. */
  recordId: string;
  wsId: string;
  resumeId: string;
  /** Also its name in messages to the owner. */
  agent: string;
  wire: WebWire;
  command: string[];
  cwd: string;
  /** The child's whole environment. */
  env: NodeJS.ProcessEnv;
  /** The agent's own conversation to open again; absent for a fresh one. */
  agentSessionId?: string | undefined;
  model?: string | undefined;
  reasoningEffort?: ModelReasoningEffort | undefined;
  /** Gets the phase after every change of the conversation. */
  onActivity?: ((phase: WebSessionPhase) => void) | undefined;
}

/** A live Web conversation at one moment, as the browser gets it. */
export interface WebSessionSnapshot
  extends
    Pick<WebSessionInput, 'recordId' | 'wsId' | 'resumeId' | 'agent' | 'wire'>,
    Pick<WebSessionState, 'phase' | 'messages' | 'streamingMessage' | 'requests' | 'error' | 'revision'> {
  /** What the browser and its clients call `agentSessionId`. */
  nativeSessionId: string | null;
  /** Null once the agent has ended. */
  pid: number | null;
  startedAt: number;
  /** The number of messages left out at the beginning, since the reader already has them. */
  from?: number;
  stderrTail: string;
}

/** The agent's process, as `spawnWebAgent` gives it. */
export interface WebSessionProcess {
  readonly pid?: number | undefined;
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  on(event: 'spawn', listener: () => void): unknown;
  on(event: 'exit', listener: (code: number | null, signal: NodeJS.Signals | null) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
  /** Ends the process with all that it started; throws while that cannot be confirmed. */
  terminateTree(): Promise<void>;
}

/** The agent's standard input and output, a JSON object a line. */
export interface MessageChannel {
  /** Nothing can be sent any more; what the agent still says arrives. */
  readonly closed: boolean;
  /** Settles once the line is written. */
  send(message: object): Promise<void>;
  /** Handlers run in the order in which they came, each line before the next one is looked at. */
  onMessage(handler: (message: Record<string, unknown>) => void): void;
}

export interface WebSessionTransportContext {
  input: WebSessionInput;
  state: WebSessionState;
  channel: MessageChannel;
  clock: Clock;
  logger: StructuredLogger;
}

/** Speaks the protocol of one kind of agent, and keeps the conversation's state by what the agent says. */
export interface WebSessionTransport {
  /** Opens the conversation or opens it again. Fails with a sentence for the owner. */
  start(): Promise<void>;
  /** Begins a turn with a text that says something. Settles when the agent has it; how the turn goes on shows in the state. */
  prompt(text: string): Promise<void>;
  /** Asks the agent to end its turn. */
  abort(): Promise<void>;
  /** Answers a pending request with one of its options, or with a text where it takes one. */
  respond(requestId: string, optionId: string, text?: string): Promise<void>;
  /** Calls off whatever is pending. May be called again, which does nothing more. */
  dispose(): void;
}

export type WebTransportFactory = (context: WebSessionTransportContext) => WebSessionTransport;
