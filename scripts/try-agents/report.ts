// One task as the owner gives it: the agent, started by the whole runtime, writes a report and sends it to his Inbox.
import { openWholeSystem } from './whole-system.ts';

const command = `mkdir -p reports && nerith analysis quant --script '(187.20 - 181.00) * 40' > reports/gold.md && nerith inbox push --body-file reports/gold.md`;

export async function tryReport(agent: string, user: string): Promise<string> {
  await using system = await openWholeSystem(agent, user, { command });
  const task = await system.run('What do I lose on 40 GLD at the stop?');
  const [report] = (await system.call('GET', 'inbox/history')).entries;
  if (task.status === 'done' && report?.origin?.agent === agent && report.body.includes('"value":248')) return 'in the Inbox, signed';
  throw new Error(`${task.status}: ${task.error ?? ''} The Inbox has ${JSON.stringify(report)}`);
}
