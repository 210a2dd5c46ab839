// What happens to a Session in a year: it is tried in the settings, begins in a terminal, loses its runtime, and gets a new program.
import { setTimeout as delay } from 'node:timers/promises';
import { openWholeSystem, type Answer, type WholeSystem } from './whole-system.ts';

const FIRST = 'The first question';

/** The trial in the settings. */
export async function tryReadiness(agent: string, user: string): Promise<void> {
  await using system = await openWholeSystem(agent, user, { name: 'ready' });
  await system.call('POST', 'agent-runtimes/readiness/probe', { agent });
  let row: Answer;
  do {
    await delay(500);
    row = (await system.call('GET', 'agent-runtimes/readiness')).agents[agent];
  } while (row.status === 'checking');
  if (!row.ready) throw new Error(`${row.status}: ${row.message}`);
}

/** A run goes on with a Session after `kill -9` of the runtime. */
export async function tryCrash(agent: string, user: string): Promise<void> {
  await using system = await openWholeSystem(agent, user, { name: 'crash' });
  const { resumeId } = await runUntilDone(system, FIRST);
  await system.crash();
  await continueSession(system, resumeId);
}

/** A Session that began with a prompt in a terminal goes on as a run. */
export async function tryTerminal(agent: string, user: string): Promise<void> {
  await using system = await openWholeSystem(agent, user, { name: 'terminal' });
  const { sessionId, resumeId } = await system.beginInTerminal(FIRST);
  await delay(5000); // it answers, and its conversation is found
  const timesAsked = system.timesAsked(FIRST); // some programs also ask for other things than the answer
  await system.call('POST', `workspaces/${system.workspace.id}/sessions/${sessionId}/pause`);
  await continueSession(system, resumeId);
  if (system.timesAsked(FIRST) !== timesAsked) throw new Error('the first prompt was asked again');
}

/** A conversation of this version goes on with the newest one. */
export async function tryUpdate(agent: string, user: string, programs: string, newest: string): Promise<void> {
  await using system = await openWholeSystem(agent, user, { name: 'update', programs });
  const task = await system.run(FIRST);
  const session = task.status === 'done' ? task : await system.beginInTerminal(`${FIRST}, in a terminal`);
  await delay(5000);
  if (session.sessionId !== undefined) await system.call('POST', `workspaces/${system.workspace.id}/sessions/${session.sessionId}/pause`);
  await system.exchangeProgram(newest);
  await continueSession(system, session.resumeId);
}

async function runUntilDone(system: WholeSystem, prompt: string, resumeId?: string): Promise<Answer> {
  const task = await system.run(prompt, resumeId);
  if (task.status !== 'done') throw new Error(`${task.status}: ${task.error}`);
  return task;
}

async function continueSession(system: WholeSystem, resumeId: string): Promise<void> {
  await runUntilDone(system, 'And another one', resumeId);
  const asked = system.endpoint.requests.map(({ body }) => JSON.stringify(body)).filter((text) => text.includes('And another one'));
  if (!asked.some((text) => text.includes(FIRST))) throw new Error('the conversation so far was lost');
}
