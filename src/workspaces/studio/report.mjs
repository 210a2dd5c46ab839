// Prints what the Studio shows, for agents: `node studio/report.mjs`. Ends with 1 if a file could not be read.
import { readWorkspace } from './workspace.mjs';

const { strategies = [], forecasts } = await readWorkspace(process.cwd());
const problems = [
  ...strategies.flatMap(({ id, problems: own }) => own.map((problem) => `strategies/${id}/${problem}`)),
  ...(forecasts?.problems ?? []),
];
const today = new Date().toLocaleDateString('sv');
const open = forecasts?.forecasts.filter(({ outcome }) => !outcome) ?? [];
const idsOf = (some) => some.map(({ id }) => id);
const shown = 20;
const rounded = (value) => Math.round(value * 100) / 100;
const resultOf = ({ phase, trades, won, average, sum, fall }) => {
  return { phase, trades, won, average: rounded(average), sum: rounded(sum), fall: rounded(fall) };
};
const summary = {
  ...(strategies.length > 0 && {
    strategies: strategies.map(({ id, status, open: running, results }) => {
      return { id, status, open: running.slice(0, shown), results: results.map(resultOf) };
    }),
  }),
  ...(strategies.some(({ results }) => results.length > 0) && {
    units:
      'Results of closed trades, in percent of one stake, after costs. They are added up, not compounded: "fall", the deepest from a high, can pass 100.',
  }),
  ...(forecasts && {
    due: idsOf(open.filter(({ deadline }) => deadline <= today)),
    open: idsOf(open.filter(({ deadline }) => deadline > today)),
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
