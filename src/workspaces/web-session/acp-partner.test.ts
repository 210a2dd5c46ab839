// Talks with an agent that is made of the protocol's own library, which checks each message that it gets.
import { EventEmitter } from 'node:events';
import { PassThrough, Readable, Writable } from 'node:stream';
import * as acp from '@agentclientprotocol/sdk';
import { expect, test } from 'vitest';
import { transcript, webConversation } from '#test/web-conversation.ts';
import type { WebSessionProcess } from './web-transport.ts';

const { agent: agentMethods, client } = acp.methods;
const sessionId = 'native-1';
const readFile = { toolCallId: 'c1', title: 'Read notes.md', kind: 'read', rawInput: { path: 'notes.md' } } as const;
const options = [
  { optionId: 'once', name: 'Yes', kind: 'allow_once' },
  { optionId: 'never', name: 'No', kind: 'reject_always' },
] as const;
const text = (said: string) => ({ type: 'text', text: said }) as const;

/** Reads a file if it may. Several of its processes know the same conversation. */
function partner() {
  const outcomes: unknown[] = [];
  const told: acp.SessionNotification[] = [];
  let calledOff: (() => void) | undefined;
  const app = acp
    .agent({ name: 'partner' })
    .onRequest(agentMethods.initialize, () => ({ protocolVersion: acp.PROTOCOL_VERSION, agentCapabilities: { loadSession: true } }))
    .onRequest(agentMethods.session.new, () => ({ sessionId }))
    .onRequest(agentMethods.session.load, async ({ client: owner }) => {
      for (const update of told) await owner.notify(client.session.update, update);
      return {};
    })
    .onNotification(agentMethods.session.cancel, () => calledOff?.())
    .onRequest(agentMethods.session.prompt, async ({ params, client: owner }) => {
      const tell = async (update: acp.SessionUpdate) => {
        told.push({ sessionId, update });
        await owner.notify(client.session.update, { sessionId, update });
      };
      const [prompt = text('')] = params.prompt;
      await tell({ sessionUpdate: 'user_message_chunk', content: prompt });
      await tell({ sessionUpdate: 'agent_thought_chunk', content: text('Notes…') });
      await tell({ sessionUpdate: 'agent_message_chunk', content: text('I look.') });
      await tell({ sessionUpdate: 'tool_call', status: 'pending', ...readFile });
      const cancelled = new Promise<void>((resolve) => (calledOff = resolve));
      const { outcome } = await owner.request<acp.RequestPermissionResponse>(client.session.requestPermission, {
        sessionId,
        toolCall: readFile,
        options: [...options],
      });
      outcomes.push(outcome);
      if (outcome.outcome === 'cancelled') {
        await cancelled;
        return { stopReason: 'cancelled' };
      }
      const content = [{ type: 'content', content: text('12 notes') } as const];
      await tell({ sessionUpdate: 'tool_call_update', toolCallId: 'c1', status: 'completed', content });
      return { stopReason: 'end_turn' };
    });
  return {
    outcomes,
    child: (): WebSessionProcess => {
      const events = new EventEmitter();
      const [stdin, stdout, stderr] = [new PassThrough(), new PassThrough(), new PassThrough()];
      const stream = acp.ndJsonStream(
        Writable.toWeb(stdout) as WritableStream<Uint8Array>,
        Readable.toWeb(stdin) as ReadableStream<Uint8Array>,
      );
      app.connect(stream);
      setImmediate(() => events.emit('spawn'));
      const terminateTree = async () => void events.emit('exit', null, 'SIGTERM');
      return { stdin, stdout, stderr, on: events.on.bind(events), terminateTree };
    },
  };
}

test('an agent works, asks, is called off, and tells the conversation again when it is reopened', async () => {
  const { child, outcomes } = partner();
  await using fresh = webConversation([], { wire: 'acp', host: { spawn: child } });
  expect(await fresh.start()).toMatchObject({ phase: 'idle', nativeSessionId: sessionId });
  expect(await fresh.prompt(' How many notes? ')).toMatchObject({ phase: 'working' });
  const asked = await fresh.until(({ requests }) => requests.length > 0);
  expect(asked).toMatchObject({
    phase: 'awaiting-input',
    requests: [
      {
        kind: 'permission',
        title: 'Read notes.md',
        tool: { name: 'Read notes.md', input: { path: 'notes.md' } },
        options: [
          { id: 'once', label: 'Yes', tone: 'allow' },
          { id: 'never', label: 'No', tone: 'deny' },
        ],
      },
    ],
  });
  const id = asked.requests[0]?.id ?? '';
  await expect(fresh.respond(id, 'other')).rejects.toThrow(`option other is not offered by request ${id}`);
  expect(await fresh.respond(id, 'once')).toMatchObject({ phase: 'working', requests: [] });
  await expect(fresh.respond(id, 'once')).rejects.toThrow(`no pending request ${id}`);
  const done = await fresh.until(({ phase }) => phase === 'idle');
  const told = [
    { role: 'user', content: 'How many notes?' },
    {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: 'Notes…' },
        { type: 'text', text: 'I look.' },
        { type: 'toolCall', id: 'c1', name: 'Read notes.md', arguments: { path: 'notes.md' } },
      ],
    },
    { role: 'toolResult', toolCallId: 'c1', toolName: 'Read notes.md', content: [{ type: 'text', text: '12 notes' }], isError: false },
  ];
  expect(transcript(done)).toEqual(told);

  await using again = webConversation([], { wire: 'acp', agentSessionId: sessionId, host: { spawn: child } });
  expect(transcript(await again.start())).toEqual(told);
  await again.prompt('And now?');
  await again.until(({ requests }) => requests.length > 0);
  expect(await again.abort()).toMatchObject({ phase: 'working', requests: [] });
  const { messages, error } = await again.until(({ phase }) => phase === 'idle');
  expect([messages.at(-1), error]).toMatchObject([{ role: 'toolResult', isError: true }, null]);
  expect(outcomes).toEqual([{ outcome: 'selected', optionId: 'once' }, { outcome: 'cancelled' }]);
});
