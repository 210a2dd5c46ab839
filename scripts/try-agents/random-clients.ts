// Some clients who do with Sessions what comes to their minds, while the runtime is killed now and then. Prints what went wrong.
import { readdirSync, readFileSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { startRuntime } from '#test/servers.ts';
import { addModelKey, MODEL } from './agent-stage.ts';
import { answerFirstQuestions } from './whole-system.ts';

const [minutes = '30', seedText = '1'] = process.argv.slice(2);
const home = join(process.env['HOME'] ?? '', 'home');
const AGENTS = ['claude', 'opencode', 'codex', 'pi'];
const CLIENTS = 4;
const KILL_EVERY_MS = 150_000;

interface Turn {
  text: string;
  /** Where it was accepted; it can have begun at any moment after it was sent. */
  session: Session;
  /** It has been answered to the end, so that the conversation has to know it from then on. */
  isAnswered: boolean;
}
interface Session {
  wsId: string;
  agent: string;
  id: string;
  resumeId: string;
  turns: Turn[];
  /** What a terminal was started with. However early that was paused, it stands before all that comes later. */
  first?: Turn;
}
/** An answer of the system's, whose form the caller knows. */
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = Record<string, any>;

let seed = Number(seedText);
const random = (below: number): number => (seed = (seed * 48271) % 2147483647) % below;
const oneOf = <T>(list: readonly T[]): T => list[random(list.length)] as T;
const faults = new Map<string, number>();
const counts = new Map<string, number>();
const count = (map: Map<string, number>, name: string) => map.set(name, (map.get(name) ?? 0) + 1);
function fault(text: string): void {
  if (!faults.has(text)) console.log(`FAULT ${new Date().toISOString()} ${text}`);
  count(faults, text);
}

const turns = new Map<string, Turn>();
const sessions: Session[] = [];
/** Answers take from nothing to ten seconds, as those of models do. */
await using endpoint = await modelEndpoint({ thinking: () => delay(oneOf([0, 0, 500, 2000, 10_000])) });
await mkdir(home, { recursive: true });
const credentialSlug = await addModelKey(endpoint, home);

let runtime = await start();
async function start() {
  return startRuntime(home, { env: { HOME: dirname(home), PATH: process.env['PATH'] ?? '', LANG: 'C.UTF-8' } });
}

async function call(method: string, path: string, body?: object, limitMs = 60_000): Promise<Answer> {
  const response = await fetch(`${runtime.url}/api/workspaces${path}`, {
    method,
    headers: { 'content-type': 'application/json' },
    ...(body && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(limitMs),
  });
  const answer = (await response.json()) as Answer;
  if (!response.ok) throw new Error(`${response.status} ${answer['error']} ${answer['message'] ?? ''}`);
  return answer;
}

const workspaces: { id: string; dir: string }[] = [];
for (const tag of ['one', 'two', 'three']) {
  const { workspace } = await call('POST', '', { tag });
  const access = { accessMode: 'vault', credentialSlug, model: MODEL };
  const mode = { defaultAgent: null, agents: Object.fromEntries(AGENTS.map((agent) => [agent, access])) };
  await call('PUT', `/${workspace.id}/runtime-settings`, { interactive: mode, headless: mode });
  workspaces.push(workspace);
}
// What their owner answered when he started the programs for the first time.
const user = dirname(home);
const trusted = workspaces.map(({ dir }) => `[projects."${dir}"]\ntrust_level = "trusted"\n`).join('');
await mkdir(join(user, '.codex'), { recursive: true });
await writeFile(join(user, '.codex/config.toml'), trusted);
for (const { dir } of workspaces) await answerFirstQuestions(user, dir);

let lastTurn = 0;
/** A prompt that can be told from all others wherever it turns up. */
const nextText = () => `mark${String((lastTurn += 1)).padStart(5, '0')}x`;
function accepted(text: string, session: Session): Turn {
  const turn = { text, session, isAnswered: false };
  session.turns.push(turn);
  turns.set(text, turn);
  return turn;
}

const pathOf = ({ wsId, id }: Session) => `/${wsId}/sessions/${id}`;

async function create(surface: 'terminal' | 'headless'): Promise<void> {
  const [workspace, agent, text] = [oneOf(workspaces), oneOf(AGENTS), nextText()];
  const prompt = `Say ${text}`;
  if (surface === 'headless') {
    const { taskId, resumeId } = await call('POST', `/${workspace.id}/headless`, { prompt, agent });
    const { sessions: listed } = await call('GET', `/${workspace.id}/sessions`);
    const id = (listed as Answer[]).find((row) => row['resumeId'] === resumeId)?.['id'] as string;
    const session = { wsId: workspace.id, agent, id, resumeId, turns: [] };
    sessions.push(session);
    await followed(taskId as string, accepted(text, session));
    return;
  }
  const initialPrompt = random(5) > 0 ? prompt : undefined;
  const body = { agent, credentialSlug, model: MODEL, ...(initialPrompt && { initialPrompt }) };
  const { sessionId: id, resumeId } = await call('POST', `/${workspace.id}/sessions/spawn`, body);
  const session: Session = { wsId: workspace.id, agent, id, resumeId, turns: [] };
  sessions.push(session);
  if (initialPrompt) session.first = accepted(text, session);
}

/** A run that counts as done has been answered, and one that is over is told as such. */
async function followed(taskId: string, turn: Turn): Promise<void> {
  for (let second = 0; second < 300; second += 1) {
    const response = await fetch(`${runtime.url}/api/headless/${taskId}`).catch(() => undefined);
    const task = (await response?.json().catch(() => undefined)) as Answer | undefined;
    if (response?.status === 404) return fault(`an accepted run is not on record (${turn.session.agent})`);
    if (task !== undefined && task['status'] !== 'running') {
      count(counts, `run ${task['status']}`);
      const arrived = endpoint.requests.some(({ body }) => JSON.stringify(body).includes(turn.text));
      if (task['status'] === 'done' && !arrived) fault(`a run is done, but its prompt never arrived (${turn.session.agent})`);
      turn.isAnswered = task['status'] === 'done';
      return undefined;
    }
    await delay(1000);
  }
  return fault(`a run never ends (${turn.session.agent})`);
}

const actions: Record<string, (session: Session) => Promise<unknown>> = {
  pause: (session) => call('POST', `${pathOf(session)}/pause`),
  resume: (session) => call('POST', `${pathOf(session)}/resume`),
  async run(session) {
    const text = nextText();
    const { taskId } = await call(
      'POST',
      `/${session.wsId}/headless`,
      { prompt: `Say ${text}`, resumeId: session.resumeId },
      oneOf([2000, 60_000]),
    );
    await followed(taskId as string, accepted(text, session));
  },
  async chat(session) {
    await call('POST', `${pathOf(session)}/web/open`, undefined, 150_000);
    const text = nextText();
    await call('POST', `${pathOf(session)}/web/prompt`, { message: `Say ${text}` });
    const turn = accepted(text, session);
    for (let second = 0; second < 60; second += 1) {
      const { snapshot } = await call('GET', `${pathOf(session)}/web`);
      for (const { id, options } of snapshot.requests as Answer[]) {
        const optionId = (options as Answer[]).find(({ tone }) => tone === 'allow')?.['id'];
        await call('POST', `${pathOf(session)}/web/respond`, { requestId: id, optionId });
      }
      if (snapshot.phase === 'idle') {
        turn.isAnswered = snapshot.error === null;
        return;
      }
      await delay(1000);
    }
  },
};

const started = Date.now();
const isOver = () => Date.now() - started > Number(minutes) * 60_000;
let isDown = false;

async function client(): Promise<void> {
  while (!isOver()) {
    await delay(random(3000));
    if (isDown) continue;
    const isNew = sessions.length < 6 || random(6) === 0;
    const name = isNew ? oneOf(['terminal', 'headless']) : oneOf(Object.keys(actions));
    try {
      await (isNew ? create(name as 'terminal') : actions[name]?.(oneOf(sessions.slice(-24))));
      count(counts, `${name} ok`);
    } catch (error) {
      const told = String(error instanceof Error ? error.message : error);
      count(counts, `${name}: ${told.replace(/\d{3,}|[0-9a-f-]{36}/g, 'N').slice(0, 110)}`);
      if (told.startsWith('500') && !isDown) console.log(`${name}: ${told.slice(0, 300)}`);
    }
  }
}

/** The owner approves each background run that wants the Session of his terminal. */
async function owner(): Promise<void> {
  while (!isOver()) {
    await delay(1500);
    const response = await fetch(`${runtime.url}/api/workspaces/session-takeovers`).catch(() => undefined);
    const { requests = [] } = ((await response?.json().catch(() => ({}))) ?? {}) as { requests?: Answer[] };
    for (const { id } of requests.filter(({ state }) => state === 'pending' || state === 'waiting-idle')) {
      if (random(3) === 0) await call('POST', `/session-takeovers/${id}/decision`, { decision: 'approve' }).catch(() => undefined);
    }
  }
}

function agentsAtWork(): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const variables = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0');
      const isAgent = variables.includes(`BRIVORA_HOME=${home}`) && variables.some((each) => each.startsWith('BRIVORA_RESUME_ID='));
      return isAgent ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')] : [];
    } catch {
      return [];
    }
  });
}

async function killer(): Promise<void> {
  while (!isOver()) {
    await delay(KILL_EVERY_MS);
    if (isOver()) return;
    isDown = true;
    await runtime.stop('SIGKILL');
    const left = agentsAtWork().length;
    const from = Date.now();
    runtime = await start();
    const still = agentsAtWork();
    console.log(`killed with ${left} processes of agents at work; up again after ${Date.now() - from} ms`);
    if (still.length > 0) fault(`an agent outlived the start: ${still[0]?.slice(0, 200)}`);
    count(counts, 'kill -9');
    isDown = false;
  }
}

/** What reached the model: each conversation holds the turns of one Session, each once, and all that were answered before. */
async function observer(): Promise<void> {
  let seen = 0;
  while (!isOver()) {
    await delay(1000);
    for (; seen < endpoint.requests.length; seen += 1) {
      const { body } = endpoint.requests[seen] ?? {};
      const said = userTexts(body?.['messages'] ?? body?.['input']);
      const marks = said.flatMap((text) => [...new Set(text.match(/mark\d{5}x/g))]);
      const owners = new Set(marks.flatMap((mark) => turns.get(mark)?.session ?? []));
      const [session] = owners;
      if (session === undefined) continue;
      if (owners.size > 1)
        fault(`one conversation has the turns of ${[...owners].map(({ resumeId, agent }) => `${agent} ${resumeId}`).join(' and ')}`);
      if (new Set(marks).size < marks.length) fault(`a turn stands twice in ${session.agent} ${session.resumeId}: ${marks.join(' ')}`);
      const last = session.turns.findIndex(({ text }) => text === marks.at(-1));
      const isWhole = said.length > 1; // titles are made from single prompts
      const before = session.turns.slice(0, last).filter(({ isAnswered }) => isAnswered);
      const lost = before.filter(({ text }) => !marks.includes(text));
      if (isWhole && before.length > 0) count(counts, 'request that holds what was answered before');
      if (isWhole && lost.length > 0)
        fault(`${session.agent} ${session.resumeId} went on without ${lost.map(({ text }) => text).join(' ')}`);
    }
  }
}

/** A request with an answered turn in it knows what its Session was begun with. */
function checkBeginnings(): void {
  const asked = endpoint.requests.map(({ body }) => JSON.stringify(userTexts(body['messages'] ?? body['input'])));
  for (const { first, turns: own, agent, resumeId } of sessions) {
    const later = own.filter((turn) => turn !== first && turn.isAnswered);
    if (first === undefined || later.length === 0) continue;
    const isThere = asked.some((text) => text.includes(first.text) && later.some((turn) => text.includes(turn.text)));
    if (isThere) count(counts, 'Session that goes on from its first prompt');
    else fault(`${agent} ${resumeId} went on without its first prompt ${first.text}`);
  }
}

const userTexts = (messages: unknown): string[] =>
  Array.isArray(messages)
    ? messages.flatMap((message: { role?: unknown }) => (message.role === 'user' ? [JSON.stringify(message)] : []))
    : [];

await Promise.all([...Array.from({ length: CLIENTS }, client), owner(), killer(), observer()]);
checkBeginnings();
await runtime.stop();
for (const left of agentsAtWork()) fault(`an agent is left: ${left.slice(0, 200)}`);
console.log(
  [...counts]
    .toSorted(([a], [b]) => a.localeCompare(b))
    .map(([name, times]) => `${String(times).padStart(5)} ${name}`)
    .join('\n'),
);
console.log(`${sessions.length} Sessions, ${turns.size} turns, ${endpoint.requests.length} requests, ${faults.size} faults`);
process.exitCode = faults.size > 0 ? 1 : 0;
process.exit();
