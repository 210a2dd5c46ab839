import { expect, test } from 'vitest';
import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import type { WorkspaceToolFactory } from '../tool/workspace-tool.ts';
import { project, toolWorkspaces, type ToolWorkspacesOptions } from '#test/tool-workspaces.ts';
import { createToolGateway } from './tool-gateway.ts';

const policyFile = '.nerith/nerith-harness-config.json';

/** Stands in for a tool of a workspace: gives whom it serves. */
const whoami = (name: string): WorkspaceToolFactory => ({
  name,
  build: ({ workspaceId, origin }) =>
    defineTool({ description: name, inputSchema: z.object({}), execute: () => ({ workspaceId, origin }) }),
});

async function openGateway(options: ToolWorkspacesOptions = {}) {
  const opened = await toolWorkspaces({ factories: ['inbox_push', 'issue_list'].map(whoami), ...options });
  const quote = defineTool({
    description: 'A quote',
    inputSchema: z.object({ nerithId: z.string(), depth: z.int().optional() }),
    execute: (args) => (args.nerithId === 'none' ? Promise.reject(new Error('no quote')) : args),
  });
  const commit = defineTool({
    inputSchema: z.object({}),
    execute: (_, { onCommit }) => ['a', 'b'].forEach((accountId) => onCommit?.({ accountId, hash: '12345678' })),
  });
  const order = defineTool({
    inputSchema: z.object({}),
    execute: (_, { by, onCommit }) => {
      onCommit?.({ accountId: 'c', hash: '87654321' });
      return { by };
    },
  });
  opened.toolCenter.register(
    {
      getQuote: quote,
      searchBars: quote,
      calculate: quote,
      getOptionChain: { ...quote, description: 'Options' },
      tradingCommit: commit,
      placeOrder: order,
    },
    'group',
  );
  const call = async (path: string, body?: unknown, headers: Record<string, string> = {}): Promise<[status: number, answer: Answer]> => {
    const text = typeof body === 'string' ? body : JSON.stringify(body);
    const response = await opened.gateway.cli.request(path, { headers, ...(body !== undefined && { method: 'POST', body: text }) });
    return [response.status, await response.json()];
  };
  return Object.assign(opened, { call });
}
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = any;

test('a program is told the commands that are there and allowed, and what is to be known', async () => {
  const policy = { schemaVersion: 1, cli: { nerith: { groups: { issue: false } } } };
  await using gateway = await openGateway({
    files: { [policyFile]: JSON.stringify(policy) },
    service: { nerithHarnessUpgrades: { upgradeNotice: async (id: string) => `newer skills for ${id}` } as never },
  });
  const [, data] = await gateway.call('/desk/data/manifest');
  expect(data).toMatchObject({
    warnings: ['newer skills for desk'],
    export: 'data',
    groups: {
      market: { 'search-bars': { tool: 'searchBars', description: 'A quote', schema: { required: ['nerithId'] } } },
      inbox: { push: { tool: 'inbox_push' } },
    },
    unmapped: ['calculate'],
  });
  expect(Object.keys(data.groups)).toEqual(['market', 'analysis', 'inbox']);
  expect(Object.keys(data.groupDescriptions)).toHaveLength(13);
  // The same policy holds for the other program that has these commands.
  expect((await gateway.call('/desk/workspace/manifest'))[1]).toMatchObject({ groups: { inbox: {} }, unmapped: [] });
  expect(await gateway.call('/desk/workspace/invoke', { tool: 'issue_list' })).toEqual([
    403,
    { error: 'CLI command disabled by Workspace configuration: issue_list' },
  ]);
  const page = await gateway.gateway.manifestRoutes.request('/lab/cli/workspace/manifest');
  expect(await page.json()).toMatchObject({ groups: { issue: { list: { tool: 'issue_list' } } } });
});

test.for<[path: string, body: unknown, status: number, answer: object]>([
  ['/desk/uta/invoke', { tool: 'getQuote', args: { nerithId: 'a|b', depth: '5' } }, 200, { nerithId: 'a|b', depth: 5 }],
  ['/desk/uta/invoke', { tool: 'getQuote', args: { nerithId: 'none' } }, 500, { error: 'Error: no quote' }],
  [
    '/desk/uta/invoke',
    { tool: 'getQuote', args: { depth: 1, extra: 1 } },
    400,
    { error: 'Validation failed', details: expect.stringMatching(/^nerithId: .*\n\(root\): .*extra/) },
  ],
  ['/desk/uta/invoke', { tool: 'getQuote', args: [] }, 400, { error: 'Validation failed' }],
  ['/desk/uta/invoke', 'no JSON', 404, { error: 'Unknown CLI command tool: (none)' }],
  ['/desk/uta/invoke', { tool: 'searchBars' }, 404, { error: 'Unknown CLI command tool: searchBars' }],
  ['/desk/uta/invoke', { tool: 'getAccount' }, 404, { error: 'Tool not available: getAccount' }],
  ['/desk/constructor/manifest', undefined, 404, { error: 'unknown CLI export: constructor' }],
  ['/gone/uta/manifest', undefined, 404, { error: 'unknown workspace' }],
  ['/workspace-manager/workspace/invoke', { tool: 'inbox_push' }, 200, { workspaceId: 'workspace-manager' }],
  ['/lab/uta/manifest', undefined, 503, { error: expect.stringContaining(`Invalid ${policyFile}`) }],
])('%s with %o answers %i', async ([path, body, status, answer]) => {
  await using gateway = await openGateway({ files: { [`../lab/${policyFile}`]: '{"schemaVersion":1,"cli":{"nerith-workspace":{}}}' } });
  const [answered, { content, ...rest }] = await gateway.call(path, body);
  expect([answered, content === undefined ? rest : JSON.parse(content[0].text)]).toMatchObject([status, answer]);
});

test('a call is signed by whoever proves to make it, and so are the trades that it decides on', async () => {
  await using gateway = await openGateway();
  const { VD_SESSION_ID: session = '', BRIVORA_CALLER: proof = '' } = gateway.launch;
  const headers = { 'x-brivora-session': session, 'x-brivora-caller': proof };
  const pushedBy = async (sent: Record<string, string>) =>
    JSON.parse((await gateway.call('/desk/workspace/invoke', { tool: 'inbox_push' }, sent))[1].content[0].text);
  expect(await pushedBy(headers)).toMatchObject({ origin: { kind: 'interactive', resumeId: 'resume-ada' } });
  expect(await pushedBy({ 'x-brivora-session': session })).toEqual({ workspaceId: 'desk' });

  for (const name of ['tradingCommit', 'tradingCommit', 'placeOrder', 'getQuote']) {
    await gateway.call('/desk/uta/invoke', { tool: name, args: name === 'getQuote' ? { nerithId: 'x' } : {} }, headers);
  }
  const orderedBy = async (sent: Record<string, string>) =>
    JSON.parse((await gateway.call('/desk/uta/invoke', { tool: 'placeOrder' }, sent))[1].content[0].text).by;
  expect([await orderedBy(headers), await orderedBy({})]).toEqual(['@resume-ada in desk', 'somebody in desk']);
  const decided = gateway.service.provenanceStore.list({ limit: 100, action: 'decided', resumeId: 'resume-ada' });
  expect(decided.map(({ artifact }) => artifact)).toEqual(
    [
      ['c', '87654321'],
      ['a', '12345678'],
      ['b', '12345678'],
    ].map(([accountId, decisionId]) => ({ kind: 'trade-decision', accountId, decisionId })),
  );
});

test('outside of a workspace there are the commands that need none, for whoever names the home', async () => {
  await using gateway = await openGateway();
  const own = { 'x-brivora-project': project };
  const [, uta] = await gateway.call('/project/uta/manifest', undefined, own);
  expect(uta).toMatchObject({ export: 'uta', projectId: project, groups: { contract: { quote: {} } }, unmapped: [] });
  // Tools may share their arguments, but never their text.
  const { quote: one, 'option-chain': other } = uta.groups.contract;
  expect([one.description, other.description]).toEqual(['A quote', 'Options']);
  expect((await gateway.call('/project/workspace/manifest', undefined, own))[1]).toMatchObject({ groups: {} });
  const quote = { tool: 'getQuote', args: { nerithId: 'x' } };
  expect(await gateway.call('/project/uta/invoke', quote, own)).toEqual([200, { content: [{ type: 'text', text: '{"nerithId":"x"}' }] }]);
  const unavailable = { error: 'Command unavailable at Project scope; Workspace commands require Workspace context' };
  expect(await gateway.call('/project/data/invoke', { tool: 'inbox_push' }, own)).toEqual([404, unavailable]);
  // An agent that has lost its environment is not the owner.
  const [, ordered] = await gateway.call('/project/uta/invoke', { tool: 'placeOrder' }, own);
  expect(JSON.parse(ordered.content[0].text).by).toBe('somebody outside of the workspaces');
  expect((await gateway.call('/project/none/manifest', undefined, own))[0]).toBe(404);
  const mismatch = { error: 'Project identity mismatch; reconnect to the selected Project' };
  expect(await gateway.call('/project/uta/invoke', quote)).toEqual([409, mismatch]);
  expect(await gateway.call('/desk/uta/invoke', quote, { 'x-brivora-project': 'other' })).toEqual([409, mismatch]);

  const early = createToolGateway({ project, toolCenter: gateway.toolCenter, workspaceToolCenter: undefined });
  expect((await early.cli.request('/project/uta/manifest', { headers: own })).status).toBe(200);
  expect((await early.cli.request('/desk/uta/manifest')).status).toBe(503);
});
