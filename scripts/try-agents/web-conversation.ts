// Holds a Web conversation with an agent: two turns, one that is called off, and the same conversation opened again.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { createLogger, LEVELS } from '#src/core/logger.ts';
import type { CliAdapter } from '#src/workspaces/cli-adapter.ts';
import { WebSessionHost } from '#src/workspaces/web-session/web-session-host.ts';
import type { WebSessionSnapshot } from '#src/workspaces/web-session/web-transport.ts';
import { MODEL, openAgentStage, type AgentStage } from './agent-stage.ts';

const ROW = 'row';
/**
 * Applies to each turn separately, not to the conversation.
 */
const LIMIT_MS = 60_000;
/** What runs when a turn is called off: it would act afterwards. */
const COMMAND = 'sleep 3; touch acted-after-stop';
const log = createLogger({ threshold: LEVELS.error, console: () => undefined, file: () => undefined });

export async function tryWebConversation(adapter: CliAdapter, cwd: string): Promise<string> {
  if (adapter.capabilities.web === undefined) return 'has none';
  let agentSessionId: string;
  let live: string[];
  // The block ends the first conversation and then its stage before the same session is opened
  // again. Only the id and the short lines outlive it.
  {
    await using stage = await openAgentStage(adapter, cwd);
    await using conversation = await openConversation(adapter, stage);
    for (const prompt of ['The first question', 'And another one']) await conversation.turn(prompt);
    const snapshot = conversation.shown();
    live = inShort(snapshot);
    // Each of the two turns must show one successful tool result, and the last line must contain
    // the endpoint's text.
    const [{ text }, calls] = [stage.endpoint, live.filter((line) => line.startsWith('toolResult done')).length];
    if (calls !== 2 || !live.at(-1)?.includes(text)) throw new Error(`two turns were shown as ${live.join(' | ')}`);
    if (snapshot.nativeSessionId === null) throw new Error('the conversation has no id');
    agentSessionId = snapshot.nativeSessionId;
  }
  await using stage = await openAgentStage(adapter, cwd, { command: COMMAND });
  await using conversation = await openConversation(adapter, stage, agentSessionId);
  const again = inShort(conversation.shown());
  // What remains for an agent that doesn't restore its tool steps: tool results go, and so do
  // assistant messages that begin with a tool call. An assistant message that begins with text
  // stays, even if a call follows in it.
  const spoken = live.filter((line) => !/^(?:toolResult|assistant toolCall)/.test(line));
  const isWhole = isDeepStrictEqual(again, live);
  if (!isWhole && !isDeepStrictEqual(again, spoken)) throw new Error(`${live.join(' | ')} was shown again as ${again.join(' | ')}`);
  await conversation.turn('Wait', true);
  // The command sleeps for 3 seconds before it makes the file, so after 4 seconds a command that
  // survived would have left its trace.
  await delay(4000);
  if (existsSync(join(cwd, 'acted-after-stop'))) throw new Error('a command goes on after its turn was called off');
  // Skips the lines that were there before this turn, so the note holds what the called-off turn
  // added.
  const calledOff = `called off: ${inShort(conversation.shown()).slice(again.length).join(' | ')}`;
  return isWhole ? calledOff : `old tool steps are not shown again; ${calledOff}`;
}

export async function openConversation(adapter: CliAdapter, stage: AgentStage, resumedId?: string) {
  const web = adapter.capabilities.web;
  if (web === undefined) throw new Error(`${adapter.id} has no Web conversations`);
  // A resumed id goes first, then a fresh one for agents that let the caller assign it. Otherwise
  // it stays undefined, and the id is read from the snapshot's `nativeSessionId` later.
  const agentSessionId = resumedId ?? (adapter.capabilities.assignsSessionId ? randomUUID() : undefined);
  const resume = agentSessionId === undefined ? undefined : { agentSessionId };
  const context = await stage.composeLaunch(resume);
  const { cwd, env } = context;
  const command = adapter.composeWebCommand?.(['claude'], context) ?? [];
  // Every conversation has its own host, so the fixed `ROW` can't collide when several are open.
  const host = new WebSessionHost({ log });
  const row = { recordId: ROW, wsId: 'try', resumeId: 'try', agent: adapter.id, wire: web.wire };
  await host.start({ ...row, command, cwd, env, agentSessionId, model: MODEL });
  // Throws once the host has no such row, which also ends a turn that is still polling.
  const shown = (): WebSessionSnapshot => {
    const snapshot = host.get(ROW);
    if (snapshot === null) throw new Error('the agent ended');
    return snapshot;
  };
  return {
    shown,
    /** Allows what the agent asks for. A turn that is to be called off is, once a tool runs. */
    async turn(prompt: string, callOff = false): Promise<void> {
      const deadline = performance.now() + LIMIT_MS;
      await host.prompt(ROW, prompt);
      for (;;) {
        // Waits before the first look as well, then looks again about every 50 ms until the agent
        // is idle, an error shows or the deadline has passed.
        await new Promise((resolve) => setTimeout(resolve, 50));
        const { phase, requests, messages, streamingMessage, stderrTail, error } = shown();
        if (phase === 'idle' && error === null) return;
        if (error !== null) throw new Error(error);
        if (performance.now() > deadline) throw new Error(`"${prompt}" is still ${phase}: ${stderrTail.slice(-500)}`);
        const [request] = requests;
        const option = request?.options.find(({ tone }) => tone === 'allow');
        // Permission goes before calling off, since the command may need it to start. A request
        // without an `allow` option is left unanswered, and the turn then runs into its deadline
        // unless the agent moves on.
        if (request !== undefined && option !== undefined) await host.respond(ROW, request.id, option.id);
        else if (callOff && JSON.stringify([messages, streamingMessage]).includes(COMMAND)) {
          // Cleared so that the abort is sent once. The loop then goes on until the agent is idle
          // again.
          callOff = false;
          await host.abort(ROW);
        }
      }
    },
    [Symbol.asyncDispose]: async () => {
      await host.stop(ROW);
    },
  };
}

/**
 * Reduces messages to lines that can be compared. Parts other than text are shown by their type
 * alone, so text `Hi` followed by a tool call becomes `assistant Hi toolCall`, and differences in
 * the input of a tool don't count.
 */
const inShort = ({ messages }: WebSessionSnapshot): string[] =>
  messages.map((message) => {
    if (message.role === 'toolResult') return `toolResult ${message.isError ? 'failed' : 'done'}`;
    if (message.role === 'notice') return `notice ${message.text}`;
    if (message.role === 'unknown') return 'unknown';
    const parts = typeof message.content === 'string' ? [message.content] : message.content;
    return `${message.role} ${parts.map((part) => (typeof part === 'string' ? part : part.type === 'text' ? part.text : part.type)).join(' ')}`;
  });
