/*
 * Runs web conversations against a scripted Claude program and checks the snapshots they show and
 * the lines they send back. A script is a list of steps that expect a line from the conversation
 * or answer with one. The small builders below make the lines that Claude writes and, as their
 * counterparts, the messages that should be shown for them. Tests that reopen a conversation put a
 * transcript into a temporary home and start without any steps, so what they show can only come
 * from that file.
 */
import { PassThrough } from 'node:stream';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { CliStep, Line } from '#test/cli-steps.ts';
import { scriptedChild } from '#test/scripted-cli.ts';
import { transcript, webConversation } from '#test/web-conversation.ts';

const wire = 'claude-stream-json';
const agentSessionId = '11111111-2222-4333-8444-555555555555';
const promptStep: CliStep = { expect: { type: 'user' } };
/**
 * Without an id the message has no such key. Lines of the assistant that share an id are blocks of
 * one answer: the text and three calls of m1 are shown as a single message.
 */
const messageLine = (type: 'user' | 'assistant', content: unknown, id?: string): Line => ({
  type,
  message: { ...(id && { id }), content },
});
const text = (words: string) => ({ type: 'text', text: words });
const use = (id: string) => ({ type: 'tool_use', id, name: 'Bash', input: { command: id } });
/**
 * The content follows from the id, so that toolResult can foresee it: for a it is “a done”.
 */
const result = (id: string, failed = false) => ({ type: 'tool_result', tool_use_id: id, content: `${id} done`, is_error: failed });
const turnStart: Line = { type: 'system', subtype: 'init' };
const messageStart = (id: string): Line => ({ type: 'stream_event', event: { type: 'message_start', message: { id } } });
const delta = (change: Line): Line => ({ type: 'stream_event', event: { type: 'content_block_delta', delta: change } });
/**
 * The members of more come last, so a test can turn the success into a failure or leave out the
 * subtype with null.
 */
const turnEnd = (more: Line = {}): Line => ({ type: 'result', subtype: 'success', is_error: false, session_id: agentSessionId, ...more });
/**
 * How an interrupted turn ends. It is marked as an error, yet after an abort by the owner the
 * snapshot must hold none.
 */
const calledOff = turnEnd({ is_error: true, subtype: 'error_during_execution', errors: ['[diagnostic]'] });
/**
 * The id comes back twice: with “claude-” before it in the snapshot, and unchanged as request_id
 * in the response.
 */
const permissionRequest = (id: string, request: Line): CliStep => ({
  answer: { type: 'control_request', request_id: id, request: { subtype: 'can_use_tool', ...request } },
});
const events = (...lines: Line[]): CliStep[] => lines.map((answer) => ({ answer }));

/**
 * What convertClaudeBlock makes of use(id), with the input as arguments.
 */
const call = (id: string) => ({ type: 'toolCall', id, name: 'Bash', arguments: { command: id } });
/**
 * A tool_result block names only the id of its call, so the tool name shown here has to come from
 * the call itself.
 */
const toolResult = (id: string, isError = false) => ({
  role: 'toolResult',
  toolCallId: id,
  toolName: 'Bash',
  content: `${id} done`,
  isError,
});
const answer = (...content: unknown[]) => ({ role: 'assistant', content });

/** Entries as Claude writes them: the uuid of each, the one that it follows, and what else it holds. */
const transcriptFile = (entries: readonly (readonly [uuid: string, parentUuid: string | null, entry: Line])[]) =>
  `${entries.map(([uuid, parentUuid, entry]) => JSON.stringify({ uuid, parentUuid, ...entry })).join('\n')}\n{"cut of`;

// Each case holds a prompt, the lines that Claude prints live, the same conversation as transcript
// entries, and the messages expected after the prompt in both views. Notes such as “[Request
// interrupted by user” and entries marked isMeta or isCompactSummary must not show as the owner's
// words. In the compacted case, entry 3 has no parentUuid; only its logicalParentUuid leads back
// to entry 2, and without it “Going” would be lost. The call that never ended gets a made-up
// failed result, the unknown image block is shown as data, and the empty text is dropped.
test.for<[name: string, prompt: string, live: Line[], stored: [string, string | null, Line][], shown: unknown[]]>([
  [
    'parallel calls, of which neither all calls nor all results lead on to the end',
    'Go',
    [
      messageStart('m1'),
      delta({ type: 'thinking_delta', thinking: 'Hm' }),
      delta({ type: 'text_delta', text: 'I ' }),
      delta({ type: 'text_delta', text: 'wi' }),
      messageLine('assistant', [text('I will')], 'm1'),
      ...['a', 'b', 'c'].map((id) => messageLine('assistant', [use(id)], 'm1')),
      ...[result('a'), result('c', true), result('b')].map((block) => messageLine('user', [block])),
      messageLine('assistant', [text('Done')], 'm2'),
    ],
    [
      ['1', null, messageLine('user', [text('Go')])],
      ['2', '1', messageLine('assistant', [text('I will')], 'm1')],
      ['3', '2', messageLine('assistant', [use('a')], 'm1')],
      ['4', '3', messageLine('assistant', [use('b')], 'm1')],
      ['5', '4', messageLine('assistant', [use('c')], 'm1')],
      ['6', '3', messageLine('user', [result('a')])],
      ['7', '5', messageLine('user', [result('c', true)])],
      ['8', '4', messageLine('user', [result('b')])],
      ['9', '8', { type: 'attachment' }],
      ['x', '1', messageLine('assistant', [text('An answer that was taken back')], 'm9')],
      ['y', '9', { ...messageLine('assistant', [text('A helper')], 'm8'), isSidechain: true }],
      ['z', '9', messageLine('assistant', [text('Done')], 'm2')],
    ],
    [
      answer({ type: 'text', text: 'I will' }, call('a'), call('b'), call('c')),
      toolResult('a'),
      toolResult('c', true),
      toolResult('b'),
      answer(text('Done')),
    ],
  ],
  [
    'a command of the user, and what the program notes in his name',
    '/greet Bob <b>',
    [
      messageLine('user', [text('The text of the skill')]),
      messageLine('assistant', [use('a')], 'm1'),
      messageLine('user', [result('a')]),
      messageLine('user', [text('[Request interrupted by user for tool use]')]),
    ],
    [
      [
        '1',
        null,
        messageLine(
          'user',
          '<command-message>greet</command-message>\n<command-name>/greet</command-name>\n<command-args>Bob <b></command-args>',
        ),
      ],
      ['2', '1', { ...messageLine('user', [text('The text of the skill')]), isMeta: true }],
      ['3', '2', messageLine('assistant', [use('a')], 'm1')],
      ['4', '3', messageLine('user', [result('a')])],
      ['5', '4', messageLine('user', [text('[Request interrupted by user for tool use]')])],
      ['6', '5', messageLine('user', '<task-notification>\n…')],
    ],
    [answer(call('a')), toolResult('a')],
  ],
  [
    'what was said before Claude compacted it, and what a command of the program printed',
    'Go',
    [
      messageLine('assistant', [text('Going')], 'm1'),
      { type: 'system', subtype: 'compact_boundary' },
      messageLine('user', 'This session is being continued'),
      messageLine('assistant', [text('Gone')], 'm2'),
      messageLine('assistant', [text('Cost: $1\n$2')], 'm3'),
    ],
    [
      ['1', null, messageLine('user', 'Go')],
      ['2', '1', messageLine('assistant', [text('Going')], 'm1')],
      ['3', null, { type: 'system', subtype: 'compact_boundary', logicalParentUuid: '2' }],
      ['4', '3', { ...messageLine('user', 'This session is being continued'), isCompactSummary: true }],
      ['5', '4', messageLine('assistant', [text('Gone')], 'm2')],
      ['6', '5', { type: 'system', subtype: 'local_command', content: '<local-command-stdout>Cost: $1\n$2</local-command-stdout>' }],
    ],
    [
      answer(text('Going')),
      { role: 'notice', text: 'Claude compacted the conversation context.' },
      answer(text('Gone')),
      answer(text('Cost: $1\n$2')),
    ],
  ],
  [
    'a call that never ended',
    'Go',
    [messageLine('assistant', [use('a'), { type: 'image' }, text('')], 'm1')],
    [
      ['1', null, messageLine('user', 'Go')],
      ['2', '1', messageLine('assistant', [use('a'), { type: 'image' }, text('')], 'm1')],
    ],
    [
      answer(call('a'), { type: 'data', value: { type: 'image' } }),
      { ...toolResult('a', true), content: 'No result: the turn ended before this call finished.' },
    ],
  ],
])('shown live and again when it is reopened: %s', async ([, prompt, live, stored, shown]) => {
  // Live, only the presence of the owner's message is checked here; what it says is compared after
  // reopening.
  const whole = [{ role: 'user', content: expect.anything() }, ...shown];
  await using conversation = webConversation([promptStep, ...events(...live, turnEnd())], { wire });
  await conversation.start();
  await conversation.prompt(prompt);
  const snapshot = await conversation.until(({ phase }) => phase === 'idle');
  expect(snapshot).toMatchObject({ nativeSessionId: agentSessionId, error: null });
  expect(transcript(snapshot)).toEqual(whole);

  // In the first case the way back from z is 9, 8, 4, 3, 2, 1. Call c in entry 5 is added because
  // it follows entry 4 with the same id m1, and then results 6 and 7 because calls a and c are
  // still unanswered. Entry x hangs on the prompt with another id and stays out, as does the
  // sidechain y. The half-written line at the end of the file must not stop the reading.
  await using home = await tempHome({ [`.claude/projects/where-it-began/${agentSessionId}.jsonl`]: transcriptFile(stored) });
  const reopened = { wire, agentSessionId, env: { HOME: home.root, CLAUDE_CONFIG_DIR: '' } } as const;
  await using again = webConversation([], reopened);
  const [first, ...rest] = transcript(await again.start());
  expect(rest).toEqual(shown);
  // The stored prompt may come back as a string or as a text block. For the command, ownerText
  // joins the name and the arguments to “/greet Bob <b>”.
  expect([prompt, [text(prompt)]]).toContainEqual((first as Line)['content']);
});

test('what is nested too deeply to be shown is cut, live and when it is reopened', async () => {
  const deep = `${'['.repeat(50_000)}1${']'.repeat(50_000)}`;
  // The nesting is put in as text, so that no value of this depth has to be built and stringified
  // here. Only the command matches, since the id “deep” is followed by a comma and not by a brace.
  const line = JSON.stringify({ uuid: '1', parentUuid: null, ...messageLine('assistant', [use('deep')], 'm1') }).replace(
    '"deep"}',
    `${deep}}`,
  );
  await using home = await tempHome({ [`.claude/projects/w/${agentSessionId}.jsonl`]: line });
  // Printed as it is, so that the live conversation parses the same text as the one that reads the
  // file.
  await using conversation = webConversation([promptStep, { print: `${line}\n` }, ...events(turnEnd())], { wire });
  await conversation.start();
  await conversation.prompt('Go');
  await using again = webConversation([], { wire, agentSessionId, env: { HOME: home.root } });
  // The “…” stands where the nesting was cut. Stringifying the snapshot also shows that it can be
  // passed on as JSON.
  for (const snapshot of [await conversation.until(({ phase }) => phase === 'idle'), await again.start()]) {
    expect(JSON.stringify(snapshot)).toContain('[["…"]]');
  }
});

test('what cannot be reopened says so, and an id that is new needs no history', async () => {
  await using home = await tempHome();
  const env = { HOME: home.root };
  const refusal = (id: string) => webConversation([], { wire, agentSessionId: id, env }).start();
  // The id is checked before a file is looked for, so a path in its place gets this error and not
  // the one about missing history.
  await expect(refusal('../secrets')).rejects.toThrow('Claude requires a valid native session id');
  await expect(refusal(agentSessionId)).rejects.toThrow('Claude session history was not found for this workspace. Open the original');
  // The home is still empty. What differs from the refused start is the command, which gives this
  // id to a new session.
  const command = ['claude', '--session-id', agentSessionId];
  await using fresh = webConversation([], { wire, agentSessionId, env, command });
  expect(await fresh.start()).toMatchObject({ phase: 'idle', messages: [] });
});

// The message is the result if it says something, then the errors joined by line breaks, then the
// subtype, and at last a fixed text. In the second case “Invalid key” therefore wins over “One”.
test.for<[Line, string | null]>([
  [{ is_error: true, result: '', errors: ['One', 'Two'] }, 'One\nTwo'],
  [{ is_error: true, result: 'Invalid key', errors: ['One'] }, 'Invalid key'],
  [{ is_error: true, subtype: 'error_max_turns' }, 'error_max_turns'],
  [{ is_error: true, subtype: null }, 'Claude turn failed'],
])('a turn that ends with %j tells: %s', async ([end, error]) => {
  await using conversation = webConversation([promptStep, ...events(turnEnd(end)), promptStep], { wire });
  await conversation.start();
  // Refused before anything is sent; otherwise it would take the step meant for “Go”.
  await expect(conversation.prompt(' \n')).rejects.toThrow('prompt cannot be empty');
  // Both are called before either is awaited. The second must be refused even though the first may
  // not have reached Claude yet.
  const both = await Promise.allSettled([conversation.prompt('Go'), conversation.prompt('Go')]);
  expect(both[1]).toMatchObject({ reason: { message: 'Claude is still working on the previous prompt' } });
  expect(await conversation.until(({ phase }) => phase === 'idle')).toMatchObject({ error });
  // The error of the failed turn stays in the idle snapshot until the next prompt clears it.
  expect(await conversation.prompt('Again')).toMatchObject({ phase: 'working', error: null });
});

/**
 * The conversation makes up the id of its interrupt, so the script cannot know it and takes it
 * from the received line by “$.request_id”.
 */
const interrupted: CliStep[] = [
  { expect: { type: 'control_request', request: { subtype: 'interrupt' } } },
  { answer: { type: 'control_response', response: { subtype: 'success', request_id: '$.request_id' } } },
];

// Claude first runs a turn without a prompt, which the owner stops. After “Hello” two turns end,
// and only the second belongs to the prompt: the first has the origin task-notification, and
// resting there would report idle before “Hi” has arrived.
test('Claude rests only when neither it nor the owner’s prompt has a turn left', async () => {
  // The parent_tool_use_id marks this as the words of a helper, which must not appear among the
  // messages.
  const helper = { ...messageLine('assistant', [text('A helper')], 'h'), parent_tool_use_id: 'a' };
  const steps = [
    ...events(turnStart, messageStart('m1'), delta({ type: 'text_delta', text: 'The build is done' })),
    ...interrupted,
    ...events(calledOff),
    promptStep,
    // It was about to begin a turn of its own when the prompt came.
    ...events(turnStart, messageStart('m2'), helper, turnEnd({ origin: { kind: 'task-notification' } })),
    ...events(turnStart, messageStart('m3'), messageLine('assistant', [text('Hi')], 'm3'), turnEnd()),
  ];
  const phases: string[] = [];
  // Repeated reports of one phase are folded, so that the list holds only the changes.
  const onActivity = (phase: string) => {
    if (phases.at(-1) !== phase) phases.push(phase);
  };
  await using conversation = webConversation(steps, { wire, onActivity });
  await conversation.start();
  // Waits for the first words, so that the abort comes in the middle of an answer.
  await conversation.until(({ streamingMessage }) => streamingMessage !== null);
  await expect(conversation.prompt('Hello')).rejects.toThrow('still working');
  await conversation.abort();
  expect(await conversation.until(({ phase }) => phase === 'idle')).toMatchObject({ error: null });
  await conversation.abort(); // nothing is left to call off
  await conversation.prompt('Hello');
  const { messages } = await conversation.until(({ phase }) => phase === 'idle');
  // “The build is done” came only as a delta and was never completed by a message line, but it is
  // kept after the abort.
  expect(transcript({ messages })).toEqual([answer(text('The build is done')), { role: 'user', content: 'Hello' }, answer(text('Hi'))]);
  // There is no idle between the two turns after “Hello”; a phase that rested too early would add
  // a pair here.
  expect(phases).toEqual(['working', 'idle', 'working', 'idle']);
});

test('Claude takes no prompt from the start of a turn of its own, since a “Stop” would end that turn and carry the prompt out', async () => {
  await using conversation = webConversation([...events(turnStart), ...interrupted, ...events(calledOff)], { wire });
  await conversation.start();
  // The init line alone is enough for this phase: no message has begun yet.
  await conversation.until(({ phase }) => phase === 'working');
  await expect(conversation.prompt('Buy 5')).rejects.toThrow('still working');
  await conversation.abort();
  // The refused “Buy 5” has left no message behind, and the called-off turn no error.
  expect(await conversation.until(({ phase }) => phase === 'idle')).toMatchObject({ messages: [], error: null });
});

test('an abort that Claude does not answer, and a prompt that does not reach it', async () => {
  const clock = manualClock();
  // The interrupt is expected but gets no answer, so only the clock can end the wait.
  const conversation = webConversation([promptStep, { expect: { type: 'control_request' } }], { wire, clock });
  await conversation.start();
  await conversation.prompt('Go');
  // Not awaited yet, since it settles only when the clock below has moved on.
  const aborted = conversation.abort();
  await clock.advance(15_000);
  // Giving up the wait is no proof that the turn has ended, so the phase stays working.
  expect(await aborted).toMatchObject({ phase: 'working' });

  const deaf = new PassThrough();
  // The scripted child with its input replaced by a stream that the test can break.
  const deafChild = { ...scriptedChild([]).child, stdin: deaf };
  const lost = webConversation([], { wire, host: { spawn: () => deafChild } });
  await lost.start();
  // Broken only after the start, so that the failure falls on the prompt.
  deaf.destroy(new Error('broken pipe'));
  await expect(lost.prompt('Go')).rejects.toThrow();
  // The prompt rejects, and the snapshot must not stay in working, since no turn will come that
  // could end it.
  expect(lost.host.get('row')).toMatchObject({ phase: 'idle', error: expect.any(String) });
});

test('the owner decides about tools, also for helpers that go on after the turn', async () => {
  // Four requests end in four ways: p1 is allowed, p2 lapses with the turn because no helper asked
  // it, p3 outlives the turn and is denied, and p4 is withdrawn by Claude. The hook_callback is
  // refused without the owner.
  const steps = [
    promptStep,
    permissionRequest('p1', { tool_name: 'Bash', input: { command: 'ls' }, description: 'List files' }),
    { expect: { type: 'control_response' } },
    permissionRequest('p2', { input: null }),
    permissionRequest('p3', { tool_name: 'Edit', agent_id: 'helper' }),
    permissionRequest('p4', { tool_name: 'Edit', agent_id: 'helper' }),
    { answer: { type: 'control_request', request_id: 'h', request: { subtype: 'hook_callback' } } },
    { expect: { response: { subtype: 'error', request_id: 'h', error: 'Brivora does not handle hook_callback' } } },
    ...events(turnEnd(), { type: 'control_cancel_request', request_id: 'p4' }),
  ] satisfies CliStep[];
  await using conversation = webConversation(steps, { wire });
  await conversation.start();
  await conversation.prompt('Go');
  const first = await conversation.until(({ requests }) => requests.length > 0);
  expect(first).toMatchObject({
    phase: 'awaiting-input',
    requests: [
      { id: 'claude-p1', kind: 'permission', title: 'Bash', description: 'List files', tool: { name: 'Bash', input: { command: 'ls' } } },
    ],
  });
  // A wrong option leaves the request pending, which is why “allow” still works on the next line.
  await expect(conversation.respond('claude-p1', 'maybe')).rejects.toThrow('option maybe is not offered by request claude-p1');
  await conversation.respond('claude-p1', 'allow');
  await expect(conversation.respond('claude-p1', 'allow')).rejects.toThrow('no pending request claude-p1');
  // Reached only when the turn end has removed p2 and the cancel line p4.
  const left = await conversation.until(({ requests }) => requests.length === 1 && requests[0]?.id === 'claude-p3');
  expect(left).toMatchObject({ phase: 'awaiting-input' });
  // The turn is already over, so the last answer leads to idle and not back to working.
  expect(await conversation.respond('claude-p3', 'deny')).toMatchObject({ phase: 'idle', requests: [] });
  const answers = conversation.received.filter(({ type }) => type === 'control_response').map(({ response }) => response);
  // In the order of sending: h is refused at once, while p3 waits for the owner. p2 and p4 get no
  // response, as nobody waits for one any more.
  expect(answers).toEqual([
    { subtype: 'success', request_id: 'p1', response: { behavior: 'allow', updatedInput: { command: 'ls' } } },
    { subtype: 'error', request_id: 'h', error: 'Brivora does not handle hook_callback' },
    { subtype: 'success', request_id: 'p3', response: { behavior: 'deny', message: 'The user declined this tool use in Brivora.' } },
  ]);
});

test('questions come one after another, and Claude gets all answers at once', async () => {
  // The second question has neither header nor options, so it needs the default title and can be
  // answered by text alone.
  const questions = [
    { question: 'Which colour?', header: 'Colour', options: [{ label: 'Red', description: 'warm' }, { label: 'Blue' }] },
    { question: 'Which size?' },
  ];
  const input = { questions };
  await using conversation = webConversation([promptStep, permissionRequest('q', { tool_name: 'AskUserQuestion', input })], { wire });
  await conversation.start();
  await conversation.prompt('Go');
  const { requests } = await conversation.until((snapshot) => snapshot.requests.length > 0);
  // The description “warm” is not passed on; an option is known by its label.
  const options = ['Red', 'Blue'].map((label) => ({ id: label, label, tone: 'neutral' }));
  expect(requests).toMatchObject([{ kind: 'question', title: 'Colour', description: 'Which colour?', options, allowText: true }]);
  // The first answer only brings up the next question, now with the id claude-q-2.
  const next = await conversation.respond('claude-q', 'Red');
  expect(next.requests).toMatchObject([{ id: 'claude-q-2', title: 'Claude has a question', description: 'Which size?', options: [] }]);
  // A second click on the first one must not answer the next.
  await expect(conversation.respond('claude-q', 'Red')).rejects.toThrow('no pending request');
  // The text counts and the option id is ignored, since no option was offered.
  expect(await conversation.respond('claude-q-2', '', 'L or XL')).toMatchObject({ phase: 'working', requests: [] });
  const updatedInput = { questions, answers: { 'Which colour?': 'Red', 'Which size?': 'L or XL' } };
  // Polled, because the response may reach the child after respond has returned. The first line
  // received is the prompt, hence the slice; a single line after it shows that the first answer
  // was held back until the second.
  await expect
    .poll(() => conversation.received.slice(1))
    .toEqual([
      { type: 'control_response', response: { subtype: 'success', request_id: 'q', response: { behavior: 'allow', updatedInput } } },
    ]);
});
