// Prints what the Studio shows, for agents: `node studio/report.mjs`. Ends with 1 if a file could not be read.
import { readWorkspace } from './workspace.mjs';

const { strategies = [], forecasts } = await readWorkspace(process.cwd());
const problems = [
  ...strategies.flatMap(({ id, problems: own }) => own.map((problem) => `strategies/${id}/${problem}`)),
  ...(forecasts?.problems ?? []),
];
const summary = {
  ...(strategies.length > 0 && {
    strategies: strategies.map(({ id, status, results }) => ({
      id,
      status,
      results: results.map((result) => ({ ...result, curve: undefined })),
    })),
  }),
  ...(forecasts && { record: forecasts.record }),
  problems,
};
console.log(JSON.stringify(summary, null, 2));
process.exitCode = problems.length > 0 ? 1 : 0;
