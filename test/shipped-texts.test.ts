/*
 * Holds the Markdown texts that ship for agents against the code they speak of. Skills must have
 * proper front matter, calculations must run on made-up bars, and commands must exist with the
 * flags shown. The two command tests go from a program's export through group and verb to a tool
 * name, and from there to the tool's input schema. They share a map of tools that are built but
 * never run, and one rule for matching a flag to a field.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { systemClock } from '@corvask/base/clock.ts';
import type { Tool } from '#src/core/tool-center.ts';
import { extractMcpShape, toolInputSchema } from '#src/core/tool-execution.ts';
import type { WorkspaceToolContext } from '#src/tool/workspace-tool-context.ts';
import { runScript } from '#src/domain/analysis/quant/run-script.ts';
import type { BarService } from '#src/domain/market-data/bars/bar.ts';
import type { MarketData } from '#src/domain/market-data/market-data.ts';
import type { INewsProvider } from '#src/domain/news/news-archive.ts';
import type { VendorOptions } from '#src/domain/market-data/vendors.ts';
import { CLI_EXPORTS, isWorkspaceTool, mappedToolNames, type CliExport } from '#src/server/cli-commands.ts';
import type { UTAManagerSDK } from '#src/services/uta-client/uta-manager-sdk.ts';
import { marketTools } from '#src/tool/market.ts';
import { createTradingTools } from '#src/tool/trading.ts';
import { workspaceToolFactories } from '#src/tool/workspace-tool-factories.ts';
import { repositoryRoot, shippedCommands, shippedTexts } from '#test/shipped-commands.ts';

/**
 * Reads the files anew at each call. It throws when a shown command has a word that belongs to no
 * flag, which fails the calling test.
 */
const everyCommand = () => ['default/skills', 'src/workspaces/templates'].flatMap(shippedTexts).flatMap(shippedCommands);
const skills = join(repositoryRoot, 'default/skills');

// Each entry of the directory becomes a test of its own, so each has to be a directory with a
// `SKILL.md` in it.
test.for(readdirSync(skills))('agents can load the skill %s, and what it points to is there', (name) => {
  const text = readFileSync(join(skills, name, 'SKILL.md'), 'utf8');
  const [, frontmatter = ''] = /^---\n(.*?)\n---\n/s.exec(text) ?? [];
  // Exactly these two keys: the name must be that of the directory, and the description a single
  // line of 40 to 1024 characters, since the dot matches no line break.
  expect(parse(frontmatter)).toEqual({ name, description: expect.stringMatching(/^.{40,1024}$/) });
  for (const [, beside = ''] of text.matchAll(/`([\w-]+\.md)` beside this file/g))
    expect(existsSync(join(skills, name, beside)), beside).toBe(true);
});

test('every calculation in the texts gives a figure', async () => {
  // A steady climb: on day 0 the high is 104 and the close 101, on day 249 they are 353 and 350.
  // Prices that differ from day to day give a calculation something to work on.
  const bars = Array.from({ length: 250 }, (_, day) => ({
    date: '2026-03-02',
    open: 100,
    high: 104 + day,
    low: 98,
    close: 101 + day,
    volume: 1000,
  }));
  // Gives the same bars whatever a script asks for, so no symbol in the texts has to exist.
  const barService = { getBars: async () => ({ bars, meta: {} }) } as unknown as BarService;
  const blocks = shippedTexts('default/skills/nerith-analysis').flatMap((file) => [
    ...readFileSync(join(repositoryRoot, file), 'utf8').matchAll(/^```\n(.*?)^```/gms),
  ]);
  const shown = everyCommand().flatMap(({ flags }) => flags.filter(([flag]) => flag === 'script'));
  // A match holds its block at index 1, and a flag pair its value at index 1, so one pattern
  // unpacks both.
  const scripts = [...blocks, ...shown].map(([, script = '']) => script);
  // Guards the loop below: if the texts moved or the search found nothing, it would pass without
  // having run a script.
  expect(scripts.length).toBeGreaterThan(4);
  for (const script of scripts) {
    // Null and undefined don't count as anything, so a script has to yield a value. The script
    // itself is the message on failure.
    expect(await runScript(script, { barService, precision: 4, withDates: false }), script).toEqual({
      value: expect.anything(),
      dataRange: {},
    });
  }
});

/**
 * Only names, descriptions and input schemas are read from these tools, so empty objects do as
 * their services. A factory that uses its service while building would fail here.
 */
const groups = {
  trading: createTradingTools({} as UTAManagerSDK),
  ...marketTools({
    market: { clients: {}, missingKey: () => undefined } as unknown as MarketData,
    news: {} as INewsProvider,
    vendors: {} as VendorOptions,
    clock: systemClock,
  }),
  workspace: Object.fromEntries(workspaceToolFactories.map(({ name, build }) => [name, build({} as WorkspaceToolContext)])),
};
const tools = new Map(Object.values(groups).flatMap((group) => Object.entries(group)));

/**
 * Makes spellings comparable: `totalQuantity`, `total-quantity` and `total_quantity` all become
 * `totalquantity`.
 */
const plain = (name: string) => name.replaceAll(/[-_]/g, '').toLowerCase();
const fieldsOf = (tool: Tool) => (toolInputSchema(tool) as { properties?: Record<string, { type?: string }> }).properties ?? {};
/** The field that a flag means, as the commands read it. */
const fieldNameOf = (tool: Tool, flag: string) =>
  Object.keys(fieldsOf(tool)).find((name) => [plain(name), `${plain(name)}file`].includes(plain(flag)));

test('every command leads to a tool whose flags cannot be mixed up, and whose description names no others', () => {
  for (const name of new Set(Object.values(CLI_EXPORTS).flatMap((cliExport) => [...mappedToolNames(cliExport)]))) {
    const tool = tools.get(name);
    if (tool === undefined) throw new Error(`there is no tool ${name}`);
    const flags = Object.keys(fieldsOf(tool)).map(plain);
    // Each field takes two flags, its plain name and that name with `file` added. Fields `note`
    // and `noteFile` would give three different flags, not four, because `notefile` could mean
    // either. The tool's name is in the arrays only to show up in a failure.
    expect([name, new Set([...flags, ...flags.map((flag) => `${flag}file`)]).size]).toEqual([name, 2 * flags.length]);
    if (!isWorkspaceTool(name)) continue;
    for (const [, flag = ''] of tool.description!.matchAll(/(?:^|\s)--([\w-]+)/g))
      expect([name, flag, fieldNameOf(tool, flag)]).not.toContain(undefined);
  }
});

test('there is every command that the texts show, and it takes the flags', () => {
  const shown = everyCommand();
  // As with the scripts, this keeps the loop from passing on an empty or much shortened list.
  expect(shown.length).toBeGreaterThan(40);
  for (const { file, line, command, flags } of shown) {
    const [program, group = '', verb = ''] = command.split(' ');
    const cliExport: CliExport | undefined = Object.values(CLI_EXPORTS).find(({ binary }) => binary === program);
    // Undefined if the program, the group or the verb is unknown. The next check stops the test
    // then, so the name can be relied on below.
    const name = cliExport?.groups[group]?.commands[verb];
    expect(name, `${file}: ${line}`).toBeDefined();
    const tool = tools.get(name!);
    // Without flags, a text only speaks of the command.
    if (tool === undefined || flags.length === 0 || flags.some(([flag]) => flag === 'help')) continue;
    const own = flags.filter(([flag]) => flag !== 'all'); // which every command takes
    // A flag without a value stands for true.
    const args = own.map(([flag, value = 'true']) => {
      const field = fieldNameOf(tool, flag) ?? flag;
      const type = fieldsOf(tool)[field]?.type ?? '';
      if (type === 'array') return [field, value.startsWith('[') ? JSON.parse(value) : [value]]; // all of its values, or one
      // Flags are text, so the schema decides how to read them: `2` stays a string for a string
      // field and becomes a number for a number field. What starts with a brace is read as JSON
      // whatever the type.
      return [field, ['number', 'integer', 'boolean', 'object'].includes(type) || value.startsWith('{') ? JSON.parse(value) : value];
    });
    expect(extractMcpShape(tool).safeParse(Object.fromEntries(args)).error, `${file}: ${line}`).toBeUndefined();
  }
});
