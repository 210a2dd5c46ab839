import { nodeScript } from '@corvask/testing/node-script.ts';

/**
 * An agent program that forgets its conversations like a real one: what nobody has used for 30 days is deleted at each start. While there is a
 * file `used-up` in its home, so is the owner's plan. Each run writes a line into `runs.jsonl`. A task that begins with "Report" is reported.
 */
export const forgetfulAgent = nodeScript(`
const { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } = require('node:fs');
const { execFileSync } = require('node:child_process');
const home = process.env.HOME;
const conversations = home + '/.claude/projects/all';
mkdirSync(conversations, { recursive: true });
for (const name of readdirSync(conversations)) {
  if (Date.now() - statSync(conversations + '/' + name).mtimeMs > 30 * 86_400_000) rmSync(conversations + '/' + name);
}
const option = (name) => process.argv[process.argv.indexOf(name) + 1 || Infinity];
const old = option('--resume');
const id = old ?? option('--session-id') ?? require('node:crypto').randomUUID();
const prompt = readFileSync(0, 'utf8');
const tell = (event) => process.stdout.write(JSON.stringify({ session_id: id, ...event }) + '\\n');
const end = (how, status, result) => {
  tell({ type: 'result', subtype: 'success', is_error: status !== 0, result });
  appendFileSync(home + '/runs.jsonl', JSON.stringify({ at: Date.now(), task: prompt.split('\\n')[0], how }) + '\\n');
  process.exitCode = status;
};
if (old !== undefined && !existsSync(conversations + '/' + old + '.jsonl')) {
  console.error('No conversation found with session ID: ' + old);
  appendFileSync(home + '/runs.jsonl', JSON.stringify({ at: Date.now(), task: prompt.split('\\n')[0], how: 'forgotten' }) + '\\n');
  process.exit(1);
}
tell({ type: 'system', subtype: 'init' });
appendFileSync(conversations + '/' + id + '.jsonl', JSON.stringify({ type: 'user', message: { role: 'user', content: prompt } }) + '\\n');
if (existsSync(home + '/used-up')) end('used up', 1, "You've hit your weekly limit · resets 6am (UTC)");
else {
  if (prompt.startsWith('Report')) execFileSync('nerith', ['inbox', 'push', '--body', 'Report of ' + new Date().toISOString().slice(0, 10)]);
  while (existsSync(home + '/slow')) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
  tell({ type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text: 'Done' }] } });
  end('done', 0, 'Done');
}
`);
