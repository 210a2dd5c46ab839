// Brokers count what they are asked. So a look, a commit and a sale cost the same few questions, whatever waits there and whatever has been.
//
// `QUESTIONS=1 npx vitest run services/uta/test/brokers/questions.test.ts -t kraken` prints how many there are at each broker. A cancellation
// isn't counted.
import { expect, test } from 'vitest';
import { countQuestions, venues, type Past } from './questions-fixture.ts';

const few = { waiting: 2, ended: 2, moved: 2, positions: 2 };
const columns: Past[] = [
  { waiting: 10 },
  { waiting: 50 },
  { ended: 100 },
  { ended: 1000 },
  { moved: 100 },
  { moved: 1000 },
  { positions: 50 },
];

test.runIf(process.env['QUESTIONS']).for(venues)('%s', async ([name, open]) => {
  const lines = [];
  for (const column of [{}, ...columns]) {
    if ('moved' in column && name !== 'Alpaca') continue; // elsewhere a moved order is the same one
    const counts = await countQuestions(open, { ...few, ...column });
    lines.push([name, JSON.stringify(column), ...Object.entries(counts).map((entry) => entry.join(' '))].join('\t'));
  }
  process.stdout.write(`${lines.join('\n')}\n`);
});

/** Lists have pages, and a list tells of many orders where a few are asked for one by one. */
const maxMore = { look: 2, sync: 4, news: 6, commit: 2, sale: 8 };
const triedNames = 'Alpaca, Interactive Brokers, binance, kraken, coinbase, okx, bitget, bitfinex, gemini, bitstamp'.split(', ');
const tried = venues.filter(([name]) => triedNames.includes(name));

test.for(tried)('%s is asked as little beside fifty orders, a hundred former ones and fifty positions', async ([, open]) => {
  const [usual, much] = [
    await countQuestions(open, few),
    await countQuestions(open, { waiting: 50, ended: 100, moved: 100, positions: 50 }),
  ];
  for (const [name, more] of Object.entries(maxMore) as [keyof typeof usual, number][])
    expect({ name, questions: much[name] }).toEqual({ name, questions: expect.toSatisfy((count: number) => count <= usual[name] + more) });
});
