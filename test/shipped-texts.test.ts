import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { toolInputSchema } from '#src/core/tool-execution.ts';
import { runScript } from '#src/domain/analysis/quant/run-script.ts';
import type { BarService } from '#src/domain/market-data/bars/bar.ts';
import { repositoryRoot, shippedCommands, shippedTexts } from '#test/shipped-commands.ts';
import { tradingAgent } from '#test/trading-agent.ts';

const everyCommand = () => ['default/skills', 'src/workspaces/templates'].flatMap(shippedTexts).flatMap(shippedCommands);
const skills = join(repositoryRoot, 'default/skills');

test.for(readdirSync(skills))('agents can load the skill %s, and what it points to is there', (name) => {
  const text = readFileSync(join(skills, name, 'SKILL.md'), 'utf8');
  const [, frontmatter = ''] = /^---\n(.*?)\n---\n/s.exec(text) ?? [];
  expect(parse(frontmatter)).toEqual({ name, description: expect.stringMatching(/^.{40,1024}$/) });
  for (const [, beside = ''] of text.matchAll(/`([\w-]+\.md)` beside this file/g))
    expect(existsSync(join(skills, name, beside)), beside).toBe(true);
});

test('every calculation in the texts gives a figure', async () => {
  const bars = Array.from({ length: 250 }, (_, day) => ({
    date: '2026-03-02',
    open: 100,
    high: 104 + day,
    low: 98,
    close: 101 + day,
    volume: 1000,
  }));
  const barService = { getBars: async () => ({ bars, meta: {} }) } as unknown as BarService;
  const blocks = shippedTexts('default/skills/nerith-analysis').flatMap((file) => [
    ...readFileSync(join(repositoryRoot, file), 'utf8').matchAll(/^```\n(.*?)^```/gms),
  ]);
  const shown = everyCommand().flatMap(({ flags }) => flags.filter(([flag]) => flag === 'script'));
  const scripts = [...blocks, ...shown].map(([, script = '']) => script);
  expect(scripts.length).toBeGreaterThan(4);
  for (const script of scripts) {
    expect(await runScript(script, { barService, precision: 4, withDates: false }), script).toEqual({
      value: expect.anything(),
      dataRange: {},
    });
  }
});

const tradingTools: Record<string, string> = {
  'account info': 'getAccount',
  'account portfolio': 'getPortfolio',
  'contract quote': 'getQuote',
  'contract search': 'searchContracts',
  'git commit': 'tradingCommit',
  'git log': 'tradingLog',
  'git reject': 'tradingReject',
  'git show': 'tradingShow',
  'git status': 'tradingStatus',
  'git sync': 'tradingSync',
  'market clock': 'getMarketClock',
  'order cancel': 'cancelOrder',
  'order history': 'orderHistory',
  'order list': 'getOrders',
  'order modify': 'modifyOrder',
  'order place': 'placeOrder',
  'order trades': 'tradeHistory',
  'position close': 'closePosition',
};

test('the trading tools take every command that the texts show', async () => {
  await using agent = await tradingAgent({ accounts: {} });
  const shown = everyCommand().filter(({ command, flags }) => command.startsWith('nerith-uta ') && flags.length > 0);
  expect(shown.length).toBeGreaterThan(10);
  for (const { file, line, command, flags } of shown) {
    const tool = agent.tools.get(tradingTools[command.slice('nerith-uta '.length)] ?? '');
    expect(tool, `${file}: ${line}`).toBeDefined();
    const { properties = {} } = toolInputSchema(tool!) as { properties?: Record<string, { type?: string }> };
    const args = flags.map(([flag, value = 'true']) => {
      const name = flag.replaceAll(/-(.)/g, (_, letter: string) => letter.toUpperCase());
      return [name, properties[name]?.type === 'string' ? value : JSON.parse(value)];
    });
    expect(tool!.inputSchema.strict().safeParse(Object.fromEntries(args)).error, `${file}: ${line}`).toBeUndefined();
  }
});
