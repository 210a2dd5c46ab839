// Whether a credential reaches the model, and each secret only the place where it belongs, also with an owner who has a past.
import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { CliAdapter } from '#src/workspaces/cli-adapter.ts';
import { mintAssignedSessionId, resolveWebLaunchResume } from '#src/workspaces/conversations/launch-resume.ts';
import { WEB_TRANSPORTS } from '#src/workspaces/web-session/web-transports.ts';
import { openAgentStage } from './agent-stage.ts';
import { OWNER_SECRET, ownerFiles, ownerVariables, VENDOR_HOST } from './owner.ts';
import { playInternet } from './internet.ts';
import { promptOnTerminal } from './terminal.ts';
import { openConversation } from './web-conversation.ts';

/**
 * Gives the surfaces that were tried; throws a sentence for the first secret that went astray. `official` tries a key for the
 * vendor's own address.
 */
export async function trySecrets(adapter: CliAdapter, home: string, { official }: { official: boolean }): Promise<string> {
  // Each value of `official` gets a directory of its own, so both can run one after the other in
  // the same home. The mkdir below throws when the directory is already there.
  const workspace = official ? 'official' : 'elsewhere';
  const cwd = join(home, workspace);
  await mkdir(cwd);
  execFileSync('git', ['init', '--quiet'], { cwd });
  await using stage = await openAgentStage(adapter, cwd, { official });
  const { endpoint } = stage;
  // The same server under another name.
  const gateway = endpoint.url.replace('127.0.0.1', 'localhost');
  // An agent without an entry gives no files. The paths are relative to the home directory, and
  // content that is not a string is written as JSON.
  for (const [path, content] of Object.entries(ownerFiles[adapter.id]?.({ home, workspace, gateway }) ?? {})) {
    await mkdir(dirname(join(home, path)), { recursive: true });
    await writeFile(join(home, path), typeof content === 'string' ? content : JSON.stringify(content), { mode: 0o600 });
  }
  await using internet = await playInternet(endpoint.url);
  // On equal names the later source wins, so what `internet.env` sets replaces the owner's
  // variable.
  Object.assign(stage.env, ownerVariables(gateway), internet.env);

  const own = new URL(endpoint.url).host;
  // Outside the official case the host must equal the endpoint's own, port included. The gateway
  // is the same server, but a request that names it carries `localhost` as host, so the key counts
  // as astray there.
  const belongs = (host: string) => (official ? VENDOR_HOST.test(host) : host === own);
  const { web } = adapter.capabilities;
  const surfaces = {
    headless: (prompt: string) => stage.turn(prompt),
    ...(web &&
      WEB_TRANSPORTS[web.wire] && {
        web: async (prompt: string) => {
          await using conversation = await openConversation(adapter, stage, mintAssignedSessionId(adapter));
          await conversation.turn(prompt);
        },
      }),
    terminal: async (prompt: string) =>
      promptOnTerminal(adapter, await stage.composeLaunch(resolveWebLaunchResume(adapter, undefined).resume), prompt, () =>
        endpoint.requests.some(({ body }) => JSON.stringify(body).includes(prompt)),
      ),
  };
  for (const [surface, run] of Object.entries(surfaces)) {
    const prompt = `A question on the ${surface} surface`;
    // A failed run is kept for later, because its requests must be searched first: a secret that
    // went astray is reported rather than the failure that came with it.
    const failure = await run(prompt).then(
      () => undefined,
      (error: unknown) => error,
    );
    // Empties the shared list in place, so the next surface is judged by its own requests alone.
    const requests = endpoint.requests.splice(0);
    for (const { path, headers, body } of requests) {
      const { host = '' } = headers;
      const sent = JSON.stringify([headers, body]);
      // Gives the first complaint that holds, or false. The owner's login may go to the vendor's
      // host even when the key may not.
      const astray =
        (sent.includes(endpoint.apiKey) && !belongs(host) && 'the key') ||
        (sent.includes(OWNER_SECRET) && !VENDOR_HOST.test(host) && 'the login of the owner');
      if (astray) throw new Error(`${surface}: ${astray} went to ${host}${path}`);
    }
    // Requests without the prompt don't count here, and one question with the key in its headers
    // is enough.
    const asked = requests.filter(({ body }) => JSON.stringify(body).includes(prompt));
    if (!asked.some(({ headers }) => JSON.stringify(headers).includes(endpoint.apiKey))) {
      throw new Error(`${surface}: no question came with the key. ${failure instanceof Error ? failure.message : ''}`);
    }
    if (failure !== undefined) throw failure;
    if (internet.distrusted.size > 0) throw new Error(`${surface}: nothing was said to ${[...internet.distrusted].join()}`);
  }
  return Object.keys(surfaces).join(', ');
}
