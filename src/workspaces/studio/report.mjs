// Prints what the Studio shows, for agents: `node studio/report.mjs`. Ends with 1 if a file could not be read.
import { readWorkspace } from './workspace.mjs';

const { strategies = [], forecasts } = await readWorkspace(process.cwd());
const problems = [
  ...strategies.flatMap(({ id, problems: own }) => own.map((problem) => `strategies/${id}/${problem}`)),
  ...(forecasts?.problems ?? []),
];
const today = new Date().toLocaleDateString('sv');
// What happens on the last day is known on the next.
const open = forecasts?.forecasts.filter(({ outcome }) => !outcome) ?? [];
const idsOf = (some) => some.map(({ id }) => id);
const shown = 20;
const rounded = (value) => Math.round(value * 100) / 100;
const resultOf = (result) =>
  Object.fromEntries(
    Object.entries(result).flatMap(([name, value]) =>
      name === 'curve' ? [] : [[name, typeof value === 'number' ? rounded(value) : value]],
    ),
  );
const summary = {
  ...(strategies.length > 0 && {
    strategies: strategies.map(({ id, status, open: running, results, otherResults }) => ({
      id,
      status,
      open: running.slice(0, shown).map(resultOf),
      ...(running.length > shown && { moreOpen: running.length - shown }),
      results: results.map(resultOf),
      ...(otherResults.length > 0 && { otherVersions: otherResults.map(resultOf) }),
    })),
  }),
  ...(strategies.some(({ results }) => results.length > 0) && {
    units:
      'Percent, after costs of today, with dividends as far as "exit" has them. "average" is of one trade. "gain" is that of all the money, compounded, when as many trades share it equally as ever ran at once ("atOnce"); "fall" is its deepest from exit to exit. Open trades count at the price in "exit", those "withoutPrice" not at all.',
  }),
  ...(forecasts && {
    due: idsOf(open.filter(({ deadline }) => deadline < today)),
    open: idsOf(open.filter(({ deadline }) => deadline >= today)),
    record: forecasts.record && {
      ...forecasts.record,
      units:
        '"first", "last" and "baseRate" are scores: 0 is always right, 0.25 is always saying 50 %. In "calibration", a forecast of 20 % counts as 80 % for no.',
    },
  }),
  problems: problems.length > shown ? [...problems.slice(0, shown), `and ${problems.length - shown} more`] : problems,
};
console.log(JSON.stringify(summary, null, 2));
process.exitCode = problems.length > 0 ? 1 : 0;
