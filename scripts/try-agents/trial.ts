// Tries the agent of the given id in the home directory of this process and prints, as JSON, what came of each check.
import { execFileSync } from 'node:child_process';
import { cp, mkdir, readdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { createBuiltinAdapterRegistry } from '#src/workspaces/adapters/builtin.ts';
import { hasFailedAtProvider, type HeadlessOutcome } from '#src/workspaces/headless/run-failure.ts';
import { userHome } from '#src/workspaces/launch/user-paths.ts';
import { MODEL, openAgentStage, type AgentTurn } from './agent-stage.ts';
import { tryCrash, tryReadiness, tryTerminal, tryUpdate } from './life.ts';
import { tryReport } from './report.ts';
import { trySecrets } from './secrets.ts';
import { nameSession } from './session-names.ts';
import { tryWebConversation } from './web-conversation.ts';

export interface CheckResult {
  name: string;
  ok: boolean;
  note?: string;
}

/**
 * The second argument is the name of a single check; without it they all run.
 */
const [id = '', only] = process.argv.slice(2);
const adapter = createBuiltinAdapterRegistry({ env: process.env, appHome: process.cwd() }).resolve(id);

// Names with all that agents replace in them, and a link, since agents go by the path that they find themselves in.
const workspace = join(userHome(process.env), 'my work_space.1');
const cwd = join(userHome(process.env), 'linked');
// Not recursive, so a home that already has this directory ends the run here, before any check.
await mkdir(workspace);
await symlink(workspace, cwd);
execFileSync('git', ['init', '--quiet'], { cwd });
// This stage is shared by several checks, and its endpoint goes on collecting requests: `login`
// reads those that `turn` has caused.
await using stage = await openAgentStage(adapter, cwd);
const { endpoint } = stage;

const results: CheckResult[] = [];
/**
 * Turns whatever a task throws into a row, so that one failure doesn't keep the later checks from
 * running. A check that was not selected leaves no row, and an empty note is left out.
 */
async function check(name: string, task: () => Promise<string | void>): Promise<void> {
  if (only !== undefined && only !== name) return;
  try {
    const note = await task();
    results.push({ name, ok: true, ...(note && { note }) });
  } catch (error) {
    results.push({ name, ok: false, note: error instanceof Error ? error.message : String(error) });
  }
}

/**
 * The `asserts` lets the compiler narrow what was tested, which is how `agentSessionId` can read
 * `first` without a further check.
 */
function expectThat(condition: boolean, failure: string): asserts condition {
  if (!condition) throw new Error(failure);
}

/**
 * Undefined becomes null first, since JSON.stringify would give undefined for it, and that has no
 * `includes`. The search runs over escaped JSON, so a text with quotes or line breaks would not be
 * found as it stands.
 */
const shows = (value: unknown, text: string): boolean => JSON.stringify(value ?? null).includes(text);

function expectWholeTurn({ answer, blocks }: AgentTurn): void {
  expectThat(answer === endpoint.text, `the answer was decoded as ${JSON.stringify(answer)}`);
  const tool = blocks.find((block) => block.type === 'tool');
  // Only the first tool block is judged. It must be completed and show both the command that the
  // endpoint asked for and the output of that command.
  const whole = tool?.status === 'completed' && shows(tool.input, endpoint.command) && shows(tool.output, 'stand-in');
  expectThat(whole, `the tool call was decoded as ${JSON.stringify(tool)}`);
}

/** What agents are known to do to a prompt on its way; every other change is a failure. */
const forms: Readonly<Record<string, (prompt: string) => string>> = {
  // `arrivalOf` takes the first form that fits, in this order. For `--help`, a received text with
  // the line ` --help` doesn't contain the bare line, so the result is `behind a blank`. A prompt
  // `42` is not found within a line `1042`.
  unchanged: (prompt) => prompt,
  // Keeps it from being taken for an option or a file.
  'behind a blank': (prompt) => ` ${prompt}`,
};

/** The form in which a prompt reached the model, on lines of its own since agents put marks around it. */
const arrivalOf = (prompt: string, { received }: AgentTurn): string | undefined =>
  Object.keys(forms).find((name) => received.some((text) => `\n${text}\n`.includes(`\n${forms[name]?.(prompt)}\n`)));

let first: AgentTurn | undefined;
/**
 * Checks that continue the first conversation go through here, so they fail with this sentence
 * when `turn` was not selected or gave nothing.
 */
const agentSessionId = (): string => {
  expectThat(first !== undefined, 'no session to go on with');
  return first.agentSessionId;
};

await check('turn', async () => {
  // Assigned before it is judged, so that a wrongly decoded turn still leaves a session for the
  // later checks.
  first = await stage.turn('The first question');
  expectWholeTurn(first);
});

await check('login', async () => {
  // With a single check selected, `turn` has not run and there is no request to look at. A failure
  // of this turn is ignored, since what counts is what reached the endpoint.
  if (only !== undefined) await stage.turn('The first question').catch(() => undefined);
  const withKey = endpoint.requests.filter(({ method, headers }) => method === 'POST' && JSON.stringify(headers).includes(endpoint.apiKey));
  expectThat(withKey.length > 0, 'no question came with the key');
  const models = new Set(withKey.map(({ body }) => String(body['model']))); // titles and the like may be made by another one
  // Adds a row of its own, which comes before the one for `login`. It is missing when no question
  // came with the key.
  results.push({ name: 'model', ok: models.has(MODEL), ...(!models.has(MODEL) && { note: `the model was ${[...models].join(', ')}` }) });
});

await check('effort', async () => {
  await using own = await openAgentStage(adapter, cwd, { effort: 'high' });
  await own.turn('Think hard');
  // Two spellings count: a key that ends in `effort` with the value `high`, or thinking that is
  // enabled. If neither is there, the check still passes, with a note.
  const isAsked = own.endpoint.requests.some(({ body }) => /effort":"high"|"thinking":\{"type":"enabled"/.test(JSON.stringify(body)));
  return isAsked ? undefined : 'not in the request';
});

await check('resume', async () => {
  const resumes = [{ agentSessionId: agentSessionId() }, ...(adapter.capabilities.resumeLast ? (['last'] as const) : [])];
  for (const resume of resumes) {
    const next = await stage.turn('And another one', resume);
    expectWholeTurn(next);
    expectThat(next.agentSessionId === agentSessionId(), `another session went on with ${JSON.stringify(resume)}`);
    // The model must receive the first question again, as the same id alone would not prove that
    // the history went along.
    expectThat(arrivalOf('The first question', next) !== undefined, 'the conversation so far was lost');
  }
});

await check('moved', async () => {
  const moved = join(userHome(process.env), 'moved');
  await cp(workspace, moved, { recursive: true });
  const resume = { agentSessionId: agentSessionId() };
  await using own = await openAgentStage(adapter, moved);
  // Must come before the turn, which resumes the conversation from the new directory. Adapters
  // without this method get no help with the move.
  adapter.bringConversation?.(moved, resume.agentSessionId);
  const next = await own.turn('Where were we?', resume);
  expectThat(arrivalOf('The first question', next) !== undefined, 'the conversation so far was lost');
});

await check('session', async () => {
  const directory = adapter.transcriptDir?.(cwd);
  // File names are used where the adapter knows a transcript directory, else its own listing. With
  // neither there is nothing to compare, and the check passes with a note.
  const listed = directory
    ? (await readdir(directory)).map((name) => adapter.extractSessionId?.(name))
    : (await adapter.listOnDisk?.(cwd))?.map((session) => session.agentSessionId);
  if (listed === undefined) return 'chosen by the system';
  expectThat(listed.includes(agentSessionId()), `not among ${JSON.stringify(listed)}`);
  return undefined;
});

await check('title', async () => {
  const own = await adapter.readSessionTitle?.(cwd, agentSessionId());
  // An agent that made a title itself is not asked to take another one.
  if (own !== undefined) return `its own: ${own}`;
  await nameSession(adapter, stage, agentSessionId(), 'A title "of" mine');
  const title = await adapter.readSessionTitle?.(cwd, agentSessionId());
  expectThat(title === 'A title "of" mine', `read as ${JSON.stringify(title)}`);
  return 'as its user names it';
});

/**
 * Each prompt could be mistaken for something else on its way: a number, an option, a file, a
 * shell command or several lines. The last one has 5 + 19,998 × 5 + 3 = 99,998 characters.
 */
const prompts = [
  '42',
  '007 1e3  "x" --help -v 0x10 - -- "a b"',
  '--help',
  '-v',
  '- do this\n- and that',
  '-cmodel="other"',
  '@secrets.txt',
  '@nobody says hello',
  '$(touch broken) `touch broken`; touch broken',
  `say "it's"\t\\ 'so' %PATH% \\\n\r\n  é 漢 🙂`,
  `long ${'text '.repeat(19_998)}end`,
];

await check('prompts', async () => {
  // The eleven prompts run at the same time, each with a stage of its own, and give two forms
  // each. The note sums up the 22, for example as `20 unchanged, 2 behind a blank`.
  const arrivals = await Promise.all(prompts.map(arrivalsOf));
  expectThat(!(await readdir(cwd)).includes('broken'), 'a shell ran a prompt');
  const counts = Map.groupBy(arrivals.flat(), (form) => form);
  return [...counts].map(([form, { length }]) => `${length} ${form}`).join(', ');
});

/** A Session is blocked after three failures, but not for those of its AI provider. */
await check('plan', async () => {
  const body = { type: 'error', error: { type: 'billing_error', message: 'Insufficient Balance' } };
  await using own = await openAgentStage(adapter, cwd, { refusal: { status: 402, body } });
  // Swaps the outcomes: a turn that succeeds becomes an error, and the expected rejection becomes
  // the value to examine.
  const failure = await own.turn('Without a plan').then(
    () => new Error('it did not fail'),
    (error: Error) => error,
  );
  expectThat(hasFailedAtProvider(failure.cause as HeadlessOutcome), `taken for a fault of the agent: ${failure.message}`);
  return failure.message.replaceAll(/\s+/g, ' ').slice(0, 100);
});

await check('web', () => tryWebConversation(adapter, cwd));

/** In a session of its own, and again when that is resumed. */
async function arrivalsOf(prompt: string): Promise<string[]> {
  await using own = await openAgentStage(adapter, cwd);
  const fresh = await own.turn(prompt);
  // The question mark tells the second prompt from the first, which the resumed history contains
  // too. After `42`, a line `42` can't pass for `42?`.
  const again = `${prompt}?`;
  const arrivals = [arrivalOf(prompt, fresh), arrivalOf(again, await own.turn(again, { agentSessionId: fresh.agentSessionId }))];
  return arrivals.map((form) => {
    expectThat(form !== undefined, `${JSON.stringify(prompt.slice(0, 40))} did not arrive`);
    return form;
  });
}

await check('ready', () => tryReadiness(adapter.id, userHome(process.env)));
await check('crash', () => tryCrash(adapter.id, userHome(process.env)));
await check('terminal', () => tryTerminal(adapter.id, userHome(process.env)));
/**
 * Both variables are needed; otherwise `old` has no row in the results.
 */
const { BRIVORA_TRY_PROGRAMS: programs, BRIVORA_TRY_NEWEST: newest } = process.env;
// For a user of its own, since some programs can't go back to what a newer version has left.
if (programs && newest) await check('old', () => tryUpdate(adapter.id, join(userHome(process.env), 'updated'), programs, newest));

await check('report', () => tryReport(adapter.id, userHome(process.env)));

// The last ones, since they leave the owner's files behind.
await check('key', () => trySecrets(adapter, userHome(process.env), { official: false }));
await check('official', () => trySecrets(adapter, userHome(process.env), { official: true }));

// Written once, after the last check. Failed checks show here as rows with `ok: false`.
process.stdout.write(JSON.stringify(results));
