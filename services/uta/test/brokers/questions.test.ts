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
    const counts = await countQuestions(open, { ...few, ...column }).catch((error: unknown) => ({ failed: String(error).slice(0, 200) }));
    lines.push([name, JSON.stringify(column), ...Object.entries(counts).map((entry) => entry.join(' '))].join('\t'));
  }
  process.stdout.write(`${lines.join('\n')}\n`);
  expect(lines.join('\n')).not.toContain('failed');
});
