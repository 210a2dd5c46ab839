/*
 * Runs a real `WebSessionHost` on a scripted child process and a recording logger, so that a test
 * can play both the user and the agent. The steps decide what the child says, and `received` holds
 * what it was sent. A test calls `start` first, then prompts, and waits with `until`, which looks
 * at the host's snapshot after each activity instead of sleeping.
 */
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { WebSessionHost, type WebSessionHostOptions } from '#src/workspaces/web-session/web-session-host.ts';
import type { WebSessionInput, WebSessionSnapshot, WebWire } from '#src/workspaces/web-session/web-transport.ts';
import type { CliStep } from './cli-steps.ts';
import { recordedLogger } from './recorded-logger.ts';
import { scriptedChild } from './scripted-cli.ts';

export interface WebConversationOptions extends Partial<WebSessionInput> {
  wire: WebWire;
  clock?: Clock;
  host?: Partial<WebSessionHostOptions>;
}

/** For tests: a Web conversation with a scripted agent, which is not started yet. */
export function webConversation(steps: readonly CliStep[], { clock = systemClock, host: hostOptions, ...given }: WebConversationOptions) {
  const { child, received } = scriptedChild(steps);
  const { logger, taken } = recordedLogger();
  const waiting = new Set<() => void>();
  const input: WebSessionInput = {
    recordId: 'row',
    wsId: 'ws',
    resumeId: 'resume',
    agent: 'agent',
    command: ['agent'],
    cwd: '/',
    env: {},
    ...given,
    // Placed after `...given`, so it wraps the caller's `onActivity` instead of being replaced by
    // it. Without it `until` would not be woken.
    onActivity(phase) {
      given.onActivity?.(phase);
      // The look is put off to a microtask, so it reads the snapshot after the host's running step
      // has finished.
      for (const look of waiting) queueMicrotask(look);
    },
  };
  // `hostOptions` comes last, so a test can replace the logger, the clock and even `spawn`.
  const host = new WebSessionHost({ log: logger, clock, spawn: () => child, ...hostOptions });
  return {
    host,
    /** What the agent was sent. */
    received,
    logged: taken,
    start: () => host.start(input),
    prompt: (message: string) => host.prompt(input.recordId, message),
    abort: () => host.abort(input.recordId),
    respond: (requestId: string, optionId: string, text?: string) => host.respond(input.recordId, requestId, optionId, text),
    /** The first state of the conversation that is as wanted. */
    async until(wanted: (snapshot: WebSessionSnapshot) => boolean): Promise<WebSessionSnapshot> {
      const found = Promise.withResolvers<WebSessionSnapshot>();
      const look = () => {
        const snapshot = host.get(input.recordId);
        if (snapshot !== null && wanted(snapshot)) found.resolve(snapshot);
      };
      // Registered first, then tried at once, because the wanted state may already be there and no
      // further activity may follow. If it never comes, the promise stays open until the test's
      // own time limit.
      waiting.add(look);
      look();
      try {
        return await found.promise;
      } finally {
        waiting.delete(look);
      }
    },
    [Symbol.asyncDispose]: async () => {
      // A stop that fails is ignored, so that it does not hide the error that ended the test.
      await host.stop(input.recordId).catch(() => false);
    },
  };
}

/** A conversation's messages in short, one line each, without times. */
export const transcript = ({ messages }: Pick<WebSessionSnapshot, 'messages'>): unknown[] =>
  messages.map((message) => {
    const { timestamp: _, ...rest } = message;
    return rest;
  });
