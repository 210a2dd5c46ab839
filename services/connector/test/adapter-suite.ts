// What the service and the owner rely on, whichever chat platform it is. Run it against every adapter.
import { hash } from 'node:crypto';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import type { ConnectorSettingValue } from '@corvask/connector-protocol/connector-definition.ts';
import { describe, expect, test } from 'vitest';
import { CommandRegistry } from '../src/core/command-registry.ts';
import type { ConnectorAdapterContext, ConnectorAdapterRegistration } from '../src/core/connector-adapter.ts';

export interface AdapterUnderTest extends AsyncDisposable {
  registration: ConnectorAdapterRegistration;
  /** With which a start succeeds, without an owner. */
  settings: Record<string, ConnectorSettingValue>;
  /** Account ids of the platform. */
  people: { owner: string; stranger: string };
  /** A user writes to the bot in a private chat; gives the bot's answers, once they have come. */
  say(userId: string, text: string): Promise<string[]>;
  /** What has arrived in the owner's chat. */
  received(): readonly string[];
  /** From now on the platform refuses whatever is sent, with this as its reason. */
  refuse(reason: string): void;
  /** From now on the platform answers nothing, until the function it gives is called. */
  fallSilent(): () => void;
}

export function attachmentOf(filename: string, text: string): ConnectorAttachment {
  const content = Buffer.from(text);
  return {
    filename,
    mediaType: 'text/plain',
    sizeBytes: content.length,
    contentSha256: hash('sha256', content),
    contentBase64: content.toString('base64'),
  };
}

const notification = { id: 'e', createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title: 'Weekly', body: 'All is well' };
const ownersOnly = 'This command is only available to the linked owner.';

/** An adapter and what the service gives it for a start; what it is told is noted. */
export function prepared({ registration, settings }: AdapterUnderTest, more: Record<string, ConnectorSettingValue> = {}) {
  const adapter = registration.create();
  const end = new AbortController();
  const stored: Record<string, ConnectorSettingValue>[] = [];
  const context: ConnectorAdapterContext = {
    signal: end.signal,
    commands: new CommandRegistry(adapter.id),
    updateSettings: async (patch) => void stored.push(patch),
    getServiceStatus: () => 'healthy',
    sendTest: async () => 'probe-1',
    forwardOwnerText: async () => undefined,
    enqueueArtifactRequest: async () => 'art-1',
    enqueueUtaRequest: async () => 'uta-1',
  };
  const start = () => adapter.start({ enabled: true, settings: { ...settings, ...more } }, context);
  return { adapter, context, stored, end, start };
}

/** An adapter that is up. */
export async function started(...chat: Parameters<typeof prepared>) {
  const { adapter, context, stored, end, start } = prepared(...chat);
  await start();
  await expect.poll(() => adapter.health().status).toMatch(/awaiting_link|healthy/);
  const code = /\/link (\S+)/.exec(adapter.health().detail ?? '')?.[1] ?? '';
  const stop = async () => {
    end.abort();
    await adapter.stop();
  };
  return { adapter, context, stored, code, stop, [Symbol.asyncDispose]: stop };
}

/** The command that asks how the bot fares; not every platform lets it have the same name. */
const statusOf = ({ registration }: AdapterUnderTest): string =>
  registration.definition.commands.some(({ name }) => name === 'status') ? '/status' : '/health';

export function describeAdapter(name: string, open: () => Promise<AdapterUnderTest>): void {
  describe(`${name} as a chat adapter`, () => {
    test('only the one who knows the code becomes the owner, and nobody after him', async () => {
      await using chat = await open();
      const { owner, stranger } = chat.people;
      await using bot = await started(chat);
      const { label } = chat.registration.definition;
      const status = statusOf(chat);
      const sendCode = ['Send /link with the code shown in Brivora → Settings → Connectors.'];
      expect(bot.code).toMatch(/^\w{8}$/);
      expect(await chat.say(stranger, '/link')).toEqual(sendCode);
      expect(await chat.say(stranger, `/link ${bot.code}X`)).toEqual(sendCode);
      expect(await chat.say(stranger, '/test')).toEqual([ownersOnly]);
      await expect(bot.adapter.sendOwnerText('hello')).rejects.toThrow('not linked');
      expect([bot.adapter.health().status, bot.stored]).toEqual(['awaiting_link', []]);

      expect(await chat.say(owner, `/link ${bot.code.toLowerCase()}`)).toEqual([`${label} is linked to this Brivora installation.`]);
      expect(bot.stored).toMatchObject([{ ownerUserId: owner }]);
      expect(bot.adapter.health()).toMatchObject({ status: 'healthy', owner });
      expect(await chat.say(stranger, `/link ${bot.code}`)).toEqual(['This connector is already linked to another account.']);
      expect(await chat.say(stranger, status)).toEqual([ownersOnly]);
      expect(await chat.say(owner, status)).toEqual([`Brivora Connector Service: healthy. ${label}: healthy.`]);
      expect(await chat.say(owner, '/test')).toEqual(['Test notification sent. Probe: probe-1']);
    });

    test('an owner who is set beforehand needs no code, and nobody else can use one', async () => {
      await using chat = await open();
      const { owner, stranger } = chat.people;
      await using bot = await started(chat, { ownerUserId: owner });
      expect(bot.code).toBe('');
      expect(await chat.say(stranger, '/link')).toEqual(['This connector is already linked to another account.']);
      expect(await chat.say(owner, '/link')).toEqual([expect.stringContaining('is linked to this Brivora installation')]);
      expect(bot.stored).toMatchObject([{ ownerUserId: owner }]);
    });

    test('of two who send the code at once, one becomes the owner', async () => {
      await using chat = await open();
      await using bot = await started(chat);
      const answers = await Promise.all(Object.values(chat.people).map((person) => chat.say(person, `/link ${bot.code}`)));
      expect(answers.flat().toSorted()).toEqual([
        expect.stringContaining('is linked to this Brivora installation'),
        'This connector is already linked to another account.',
      ]);
      expect(bot.stored).toHaveLength(1);
    });

    test('a link that cannot be saved is none', async () => {
      await using chat = await open();
      const { owner } = chat.people;
      await using bot = await started(chat);
      const status = statusOf(chat);
      const save = bot.context.updateSettings;
      bot.context.updateSettings = () => Promise.reject(new Error('disk full'));
      expect(await chat.say(owner, `/link ${bot.code}`)).toEqual(['Connector command failed. Check Brivora logs.']);
      expect(await chat.say(owner, status)).toEqual([ownersOnly]);
      expect(bot.adapter.health()).toMatchObject({ status: 'degraded', detail: expect.stringContaining(bot.code) });
      bot.context.updateSettings = save;
      expect(await chat.say(owner, `/link ${bot.code}`)).toEqual([expect.stringContaining('is linked')]);
    });

    test('reports and texts reach the owner; a damaged file does not', async () => {
      await using chat = await open();
      await using bot = await started(chat);
      await chat.say(chat.people.owner, `/link ${bot.code}`);
      await bot.adapter.deliver(notification);
      await bot.adapter.sendOwnerText('hello');
      expect(chat.received().join('\n')).toMatch(/Weekly[^]*All is well[^]*hello/);
      expect(bot.adapter.health()).toMatchObject({ status: 'healthy', lastSuccessAt: expect.any(String) });
      const before = chat.received().length;
      const file = { ...attachmentOf('a.txt', 'content'), contentBase64: Buffer.from('changed').toString('base64') };
      await expect(bot.adapter.sendOwnerFile?.(file, 'file')).rejects.toThrow('digest mismatch: a.txt');
      expect(chat.received()).toHaveLength(before);
    });

    test('a refusal reaches the caller, and no secret reaches the health record', async () => {
      await using chat = await open();
      await using bot = await started(chat);
      await chat.say(chat.people.owner, `/link ${bot.code}`);
      const { fields } = chat.registration.definition;
      const secrets = fields.filter(({ kind }) => kind === 'secret').map(({ key }) => String(chat.settings[key]));
      chat.refuse(`no luck at https://platform.example/${secrets.join('/')}/send`);
      await expect(bot.adapter.sendOwnerText('hello')).rejects.toThrow(/./);
      const { status, lastError } = bot.adapter.health();
      expect([status, lastError]).toEqual(['degraded', expect.stringMatching(/./)]);
      for (const secret of secrets) expect(lastError).not.toContain(secret);
    });

    test('a bot that was stopped sends nothing, also when that came while it started', async () => {
      await using chat = await open();
      const { owner: ownerUserId } = chat.people;
      const early = prepared(chat, { ownerUserId });
      const release = chat.fallSilent();
      const starting = early.start().catch(() => undefined);
      early.end.abort();
      release();
      await starting;
      await early.adapter.stop();
      const late = await started(chat, { ownerUserId });
      await late.stop();
      for (const { adapter } of [early, late]) {
        await expect(adapter.sendOwnerText('hello')).rejects.toThrow(/./);
        expect(adapter.health().status).toBe('stopped');
      }
      expect(chat.received()).toEqual([]);
    });
  });
}
