// forecasts/NAME.md holds one question that the future answers with yes or no.
import { join } from 'node:path';
import { list, parseDocument, readDay, readNumber, readText } from './documents.mjs';

export async function readForecasts(workspace) {
  const forecasts = [];
  const problems = [];
  for (const file of await list(join(workspace, 'forecasts'), 'file')) {
    try {
      const { doubts, ...forecast } = readForecast((await readText(join(workspace, 'forecasts', file))) ?? '');
      forecasts.push({ id: file.slice(0, -3), ...forecast });
      problems.push(...doubts.map((doubt) => `forecasts/${file} ${doubt}`));
    } catch (error) {
      problems.push(`forecasts/${file} ${error.message}`);
    }
  }
  return { forecasts: forecasts.toSorted((a, b) => a.deadline.localeCompare(b.deadline)), record: recordOf(forecasts), problems };
}

function readForecast(text) {
  const { field, body } = parseDocument(text);
  const needed = (name) => field(name) ?? fail(`has no ${name}`);
  const outcome = field('outcome')?.toLowerCase();
  if (outcome && !['yes', 'no', 'void'].includes(outcome)) fail(`has the outcome "${outcome}", not yes, no or void`);
  const deadline = readDay(needed('deadline'), 'deadline');
  const { steps, doubts } = readSteps(body, deadline);
  const baseRate = needed('base-rate');
  if (/^0?\.\d*[1-9]\d*$/.test(baseRate))
    doubts.push(`has the base-rate ${baseRate}, which counts as ${baseRate} %: write 35 for 35 %, or "0.35 %"`);
  if (steps.length === 0) fail(['has no line like "- 2026-03-02: 70 %, the reason"', ...doubts].join('; '));
  return {
    question: needed('question'),
    deadline,
    source: needed('source'),
    baseRate: percentage(baseRate, 'the base-rate'),
    outcome,
    steps,
    doubts,
    text: body,
  };
}

/** What was said, in the order of its lines, and what is wrong with the others. Percentages in other sections are no forecasts. */
function readSteps(body, deadline) {
  const section = /^#+ *Forecast *$(.*?)(?=^#|$(?![^]))/ims.exec(body)?.[1];
  const steps = [];
  const doubts = [];
  for (const line of (section ?? body).split('\n')) {
    const [, date, percent, reason] = /^[-*] (\d{4}-\d\d-\d\d): (\d{1,3}(?:\.\d+)?) ?%[,.:]?(.*)$/.exec(line) ?? [];
    const isMeantAsStep = date !== undefined || (section !== undefined && /^([-*+] |\d)/.test(line));
    if (!isMeantAsStep) continue;
    try {
      if (date === undefined) fail('is not like "- 2026-03-02: 70 %, the reason"');
      const step = { day: readDay(date, 'the date'), percent: percentage(percent, 'the probability'), reason: reason.trim() };
      if (step.day > deadline) fail('is dated after the deadline');
      const last = steps.at(-1);
      if (last && step.day < last.day) doubts.push(`"${line.slice(0, 80)}" is older than the line above: new lines belong below`);
      steps.push(step);
    } catch (error) {
      doubts.push(`"${line.slice(0, 80)}" does not count: ${error.message}`);
    }
  }
  return { steps, doubts };
}

const fail = (problem) => {
  throw new Error(problem);
};

function percentage(text, what) {
  const value = readNumber(text, what);
  return value >= 0 && value <= 100 ? value : fail(`has ${what} ${text}, not 0 to 100`);
}

/** How good the settled forecasts were. */
function recordOf(forecasts) {
  const settled = forecasts.filter(({ outcome }) => outcome === 'yes' || outcome === 'no');
  const undecided = forecasts.filter(({ outcome }) => outcome === 'void').length;
  if (settled.length === 0) return undecided > 0 ? { settled: 0, void: undecided } : undefined;
  return {
    settled: settled.length,
    void: undecided,
    first: score(settled, ({ steps }) => steps[0].percent),
    last: score(settled, ({ steps }) => steps.at(-1).percent),
    baseRate: score(settled, ({ baseRate }) => baseRate),
    calibration: calibration(settled),
  };
}

/** The mean squared distance from what happened: 0 for a prophet, 0.25 for who always says 50 %. */
const score = (forecasts, percentOf) =>
  forecasts.reduce((sum, forecast) => sum + (percentOf(forecast) / 100 - (forecast.outcome === 'yes' ? 1 : 0)) ** 2, 0) / forecasts.length;

/**
 * Of all that was called about 70 % likely, how much came true, beside the mean of what was said. It counts what was said first, since late changes make
 * anybody look good. Saying 30 % for yes is saying 70 % for no.
 */
function calibration(settled) {
  const groups = new Map();
  for (const { steps, outcome } of settled) {
    const { percent } = steps[0];
    const said = Math.max(percent, 100 - percent);
    const group = groups.get(Math.round(said / 10)) ?? { sum: 0, count: 0, cameTrue: 0 };
    group.sum += said;
    group.count += 1;
    group.cameTrue += percent >= 50 === (outcome === 'yes') ? 1 : 0;
    groups.set(Math.round(said / 10), group);
  }
  return Array.from(groups.values(), ({ sum, ...group }) => ({ said: sum / group.count, ...group })).toSorted((a, b) => a.said - b.said);
}
