// forecasts/NAME.md holds one question that the future answers with yes or no.
import { join } from 'node:path';
import { list, parseDocument, readDay, readNumber, readText } from './documents.mjs';

export async function readForecasts(workspace) {
  const forecasts = [];
  const problems = [];
  for (const file of await list(join(workspace, 'forecasts'), 'file')) {
    try {
      forecasts.push({ id: file.slice(0, -3), ...readForecast((await readText(join(workspace, 'forecasts', file))) ?? '') });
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
  const steps = [...body.matchAll(/^[-*] (\d{4}-\d\d-\d\d): (\d{1,3}(?:\.\d+)?) ?%[,.:]?(.*)$/gm)].map(([, day, percent, reason]) => ({
    day: readDay(day, 'the date'),
    percent: percentage(percent, 'the probability'),
    reason: reason.trim(),
  }));
  if (steps.length === 0) fail('has no line like "- 2026-03-02: 70 %, the reason"');
  return {
    question: needed('question'),
    deadline: readDay(needed('deadline'), 'deadline'),
    source: needed('source'),
    baseRate: percentage(needed('base-rate'), 'the base-rate'),
    outcome,
    steps: steps.toSorted((a, b) => a.day.localeCompare(b.day)),
    text: body,
  };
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
  if (settled.length === 0) return undefined;
  return {
    settled: settled.length,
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
 * Of all that was called about 70 % likely, how much came true. It counts what was said first, since late changes make
 * anybody look good. Saying 30 % for yes is saying 70 % for no.
 */
function calibration(settled) {
  const groups = new Map();
  for (const { steps, outcome } of settled) {
    const { percent } = steps[0];
    const said = Math.max(percent, 100 - percent);
    const group = groups.get(Math.round(said / 10) * 10) ?? { count: 0, cameTrue: 0 };
    group.count += 1;
    group.cameTrue += percent >= 50 === (outcome === 'yes') ? 1 : 0;
    groups.set(Math.round(said / 10) * 10, group);
  }
  return [...groups].map(([said, group]) => ({ said, ...group })).toSorted((a, b) => a.said - b.said);
}
