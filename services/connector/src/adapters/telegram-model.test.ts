import type { ConnectorModelPanel, ConnectorModelRequest } from '@corvask/connector-protocol/session-model.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { openTelegramBot, owner, stranger } from '../../test/telegram-bot.ts';

const models = Array.from({ length: 13 }, (_, index) => ({ id: `m-${index}`, label: `Model ${index}` }));
const settings: ConnectorModelPanel = {
  resumeId: 'r-1',
  revision: 'v1',
  runtime: 'codex',
  selection: { credential: 'vault:main', model: null, effort: null },
  credentials: [
    { id: 'native', label: 'Own login' },
    { id: 'vault:main', label: 'Main key' },
  ],
  models,
  efforts: ['low', 'high'],
  running: false,
  saved: false,
};

async function withPanel(answer: (request?: ConnectorModelRequest) => Partial<ConnectorModelPanel> = () => ({})) {
  const requests: (ConnectorModelRequest | undefined)[] = [];
  const clock = manualClock();
  const sessionModel = async (request?: ConnectorModelRequest): Promise<ConnectorModelPanel> => {
    requests.push(request);
    return { ...settings, selection: request?.selection ?? settings.selection, saved: request?.apply ?? false, ...answer(request) };
  };
  const bot = await openTelegramBot({ clock, services: { sessionModel } });
  const tap = async (label: string) => {
    const said = await bot.telegram.pressLabel(owner, label);
    return { ...bot.newestPage(), said };
  };
  return { ...bot, clock, requests, tap };
}

test('the owner chooses a model from a list in pages, and it is saved when he says so', async () => {
  await using bot = await withPanel();
  const { telegram, newestPage, tap, requests } = bot;
  await telegram.say(owner, '/model');
  expect(newestPage()).toEqual({
    text: [
      'Session model settings · preview',
      'Runtime: codex (fixed)',
      'Credential: Main key',
      'Model: Credential default',
      'Effort: Runtime default',
      '',
      'Changes affect this Session only.',
      'Choose options, then Save. Workspace defaults stay unchanged.',
      'For a custom model: /model <model-id>',
    ].join('\n'),
    buttons: [
      ['Credential', 'Model', 'Effort'],
      ['Save', 'Close'],
    ],
  });
  const first = await tap('Model');
  expect(first.text).toMatch(/Choose model · page 1\/3$/);
  expect([first.buttons[0], first.buttons.slice(6)]).toEqual([['✓ Credential default'], [['Next ›'], ['Back']]]);
  await tap('Next ›');
  expect((await tap('Next ›')).buttons).toEqual([['Model 11'], ['Model 12'], ['‹ Previous'], ['Back']]);
  expect((await tap('Model 12')).text).toContain('preview');
  expect((await tap('Save')).text).toMatch(/^Saved · applies to the next turn\n[^]*Model: m-12/);
  const selection = { ...settings.selection, model: 'm-12' };
  const ids = { resumeId: 'r-1', revision: 'v1' };
  expect(requests).toEqual([{}, { ...ids, selection }, { ...ids, selection, apply: true }]);
  expect(await tap('Close')).toMatchObject({ text: 'Model settings closed. No further changes saved.', buttons: [] });
});

test('only the latest buttons count, for ten minutes, and only for the owner', async () => {
  await using bot = await withPanel();
  const { telegram, clock, requests } = bot;
  await telegram.say(owner, '/model o-9');
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();
  expect(page.text).toContain('Model: o-9');
  const [save] = page.buttons[1] ?? [];
  expect(await telegram.press(stranger, page, save?.data ?? '')).toBe('Only the linked owner can change settings.');
  await telegram.pressLabel(owner, 'Effort');
  const old = await telegram.press(owner, page, save?.data ?? '');
  await telegram.press(owner, page, page.buttons.flat().find(({ text }) => text === 'high')?.data ?? '', { isTooOld: true });
  clock.set(11 * 60_000);
  await telegram.say(owner, 'hello'); // the bot has been there all the time
  expect(old).toBe('That button no longer works. Open its page again.');
  const back = page.buttons.flat().find(({ text }) => text === 'Back');
  expect(await telegram.press(owner, page, back?.data ?? '')).toBe('This panel expired. Open /model again.');
  expect(requests).toHaveLength(2);
});

test('a refusal of the runtime is told, and the panel stays as it was', async () => {
  await using bot = await withPanel((request) => {
    if (request?.apply) throw new Error('A save is already running.');
    return {};
  });
  const { telegram } = bot;
  await telegram.say(owner, '/model');
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();
  const save = page.buttons[1]?.[0]?.data ?? '';
  for (const _ of [1, 2]) await telegram.press(owner, page, save);
  expect(
    telegram
      .chatWith(owner)
      .slice(1)
      .map(({ text }) => text),
  ).toEqual(Array(2).fill('Could not change model settings: A save is already running.'));
});
