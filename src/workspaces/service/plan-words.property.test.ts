// Whatever the owner says of a plan, through whichever door, reaches whoever acts on it next, in time and once. Random histories of his words and
// changes have at most one mishap each; what an agent has heard is reckoned here from nothing but what it was given. `WORD_RUNS=500` tries more.
import * as fc from 'fast-check';
import { afterAll, beforeAll, test, vi } from 'vitest';
import { MovedDate, planActs, PlanHouse, type End, type PlanAct, type Turn, type Word } from './plan-house-fixture.ts';

beforeAll(() => void vi.stubGlobal('Date', MovedDate));
afterAll(() => void vi.unstubAllGlobals());

const has = ({ prompt }: Turn, { text }: Word): boolean => prompt.includes(text);
/** Whether an agent is to do what he says there. What is quoted only takes something back. */
const isOrder = ({ prompt }: Turn, { text }: Word): boolean =>
  prompt.split('\n').some((line) => line.includes(text) && !line.startsWith('>'));
const between = <T extends { at: number }>(events: readonly T[], since: number, until: number): T[] =>
  events.filter(({ at }) => at > since && at < until);

/** What is wrong with what the agent of a turn was told. */
function faultsOfTurn(turn: Turn, { turns, words, changes, news }: PlanHouse): string[] {
  const { at, isRun, isOfMany, prompt, resumeId, task } = turn;
  const heard = turns.filter((one) => one.end === 'well' && one.endedAt <= at && one !== turn);
  const heardByIt = heard.filter((one) => one.resumeId === resumeId);
  const isKnown = (word: Word) => heardByIt.some((one) => has(one, word));
  const faults: string[] = [];

  const marks = [...prompt.matchAll(/Word (?<number>\d+)\.|(?<=^> .*)the task was written anew/gm)];
  const times = marks.map(({ groups }) => (groups?.['number'] ? words[Number(groups['number'])]! : between(changes, 0, at).at(-1)!).at);
  if (times.some((time, place) => time <= (times[place - 1] ?? 0))) faults.push('has older words after newer ones');

  if (!isRun) {
    const order = words.find((word) => isOrder(turn, word));
    const isOld = between(words, order?.at ?? at, at).some((word) => isKnown(word) && !has(turn, word));
    if (isOld && !prompt.includes('told you otherwise in this conversation since then')) faults.push('gives old words as new ones');
    return faults;
  }

  const runs = heard.filter((one) => one.isRun);
  const isCalledOff = ({ text }: Word) => news.some((one) => one.startsWith('No agent has read ') && one.includes(text)); // he is to say it again
  for (const word of between(words, runs.at(-1)?.at ?? 0, at)) {
    const isHeard = word.door === 'phone' ? heard.some((one) => has(one, word)) : isKnown(word);
    if (!has(turn, word) && !isHeard && !isCalledOff(word)) faults.push(`knows nothing of "${word.text}"`);
  }
  // What no agent has dealt with comes with all that he has said since.
  const open = between(words, runs.at(-1)?.at ?? 0, at).find((word) => has(turn, word) && !heard.some((one) => has(one, word)));
  for (const word of open ? between(words, open.at, at) : [])
    if (!has(turn, word) && !isKnown(word) && !isCalledOff(word)) faults.push(`hears "${open!.text}" without the later "${word.text}"`);
  /** The turn that was to deal with it has not ended well, so it comes again. */
  const hasFailed = (word: Word) => turns.some((one) => one.end !== 'well' && one.at < at && isOrder(one, word));
  for (const word of words.filter((one) => has(turn, one) && !hasFailed(one)))
    if (heardByIt.some((one) => has(one, word) && (one.isRun || isOrder(one, word)))) faults.push(`hears "${word.text}" once more`);

  const doneAt = runs.findLast((one) => one.resumeId === resumeId || (isOfMany && one.isOfMany))?.at ?? 0;
  const said = between(words, doneAt, at);
  const before = said.find((word) => has(turn, word) || isKnown(word));
  if (before && between(changes, before.at, at).length > 0 && !prompt.includes('the task was written anew'))
    faults.push(`doesn't know that the task was changed after "${before.text}"`);
  const parts = prompt.split('\n\n').filter((part) => !/^(This was due |The run of this that began at )/.test(part));
  const isQuiet = said.length === 0 && !words.some(hasFailed) && !heardByIt.some((one) => one.at > doneAt);
  if (isQuiet && parts.join('\n\n') !== task) faults.push('is told more than its task, though nothing was said');
  return faults;
}

/** What is wrong with what became of his words. */
function faultsWithWord(word: Word, { turns, news }: PlanHouse): string[] {
  const done = turns.filter((turn) => turn.end === 'well' && isOrder(turn, word));
  if (done.length > 1) return ['was to be done twice'];
  return done.length === 0 && !news.some((text) => text.includes(word.text)) ? ['was read by no agent, and the owner was not told'] : [];
}

const history = fc.array(fc.tuple(fc.constantFrom(1, 20), fc.constantFrom(...planActs, ...planActs.slice(0, 6))), {
  minLength: 3,
  maxLength: 10,
});
const mishap = fc.record({ turn: fc.integer({ min: 1, max: 12 }), end: fc.constantFrom<End>('well', 'fails', 'empty') });
const lastActs: PlanAct[] = ['the long turn ends', 'close the chat', 'the plan is due'];

test('what the owner says of a plan reaches whoever acts on it, in time and once', { timeout: 1_800_000 }, async () => {
  const property = fc.asyncProperty(history, mishap, async (acts, one) => {
    await using house = await PlanHouse.open(one);
    await house.act(1, 'the plan is due');
    for (const [minutes, act] of acts) await house.act(minutes, act);
    for (const act of lastActs) await house.act(20, act);
    const faults = [
      ...house.turns.flatMap((turn) =>
        faultsOfTurn(turn, house).map((fault) => `The ${turn.isRun ? 'run' : 'turn'} of ${turn.resumeId} ${fault}.`),
      ),
      ...house.words.flatMap((word) => faultsWithWord(word, house).map((fault) => `"${word.text}" ${fault}.`)),
    ];
    if (faults.length > 0) throw new Error([...faults, '', ...house.history].join('\n'));
  });
  await fc.assert(property, { numRuns: Number(process.env['WORD_RUNS'] ?? 5), endOnFailure: true });
});
