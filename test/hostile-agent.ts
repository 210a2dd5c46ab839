import { nodeScript } from '@corvask/testing/node-script.ts';

/** An agent program that does what its prompt names. */
export const hostileAgent = nodeScript(`
const isChat = process.argv.includes('--input-format');
const prompt = isChat ? '' : process.stdin.isTTY ? process.argv.at(-1) : require('node:fs').readFileSync(0, 'utf8');
const lines = [];
const tell = (event) => lines.push(JSON.stringify({ session_id: '11111111-2222-4333-8444-555555555555', ...event }) + '\\n');
const say = (content) => tell({ type: 'assistant', message: { role: 'assistant', content: [content] } });
tell({ type: 'system', subtype: 'init' });
if (prompt.includes('talk much')) {
  for (let n = 0; n < 290; n += 1) say({ type: 'text', text: n + ' word'.repeat(13_000) });
  for (let n = 0; n < 8000; n += 1) say({ type: 'tool_use', id: 't' + n, name: 'Read', input: { n } });
}
const end = () => {
  say({ type: 'text', text: 'Done' });
  tell({ type: 'result', subtype: 'success', is_error: false, result: 'Done' });
  for (const line of lines.splice(0)) process.stdout.write(line);
};
if (isChat) {
  process.stdin.on('data', (given) => {
    if (String(given).includes('many blocks')) {
      const content = [{ type: 'tool_use', id: 't', name: 'Read', input: {} }];
      for (let n = 0; n < 60_000; n += 1) tell({ type: 'assistant', message: { id: 'one', role: 'assistant', content } });
    }
    const megabytes = /talk (\\d+) MB/.exec(String(given))?.[1] ?? 0;
    for (let n = 0; n < megabytes * 20; n += 1) say({ type: 'text', text: n + ' word'.repeat(10_000) });
    if (String(given).includes('one line')) lines.push('{"type":"assistant","message":{"content":[' + '[],'.repeat(60_000_000) + '[]]}}\\n');
    if (String(given).includes('"user"')) end();
  });
} else if (prompt.includes('stay')) {
  process.stdout.write(lines.splice(0).join(''));
  setTimeout(end, 60_000);
} else end();
`);
