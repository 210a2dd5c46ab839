// The chat that the owner has last named as his, on each platform. Orders can be approved in it.
import { isDeepStrictEqual } from 'node:util';
import { builtinConnector } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { ConnectorAdapterConfig, ConnectorConfig } from '@corvask/connector-protocol/connector-config.ts';
import { connectorSettingValueSchema } from '@corvask/connector-protocol/connector-definition.ts';
import * as z from 'zod';
import { banNote } from './ban-note.ts';

const bans = banNote(
  'chat-bans.json',
  z.record(z.string(), z.object({ enabled: z.boolean(), link: z.record(z.string(), connectorSettingValueSchema) })),
);

/** The settings of a connector, those that say whose chat is the owner's apart from the others. */
function partsOf(id: string, settings: ConnectorAdapterConfig['settings']) {
  const learned = new Set(builtinConnector(id)?.fields.flatMap(({ key, learnedBy }) => (learnedBy === 'link' ? [key] : [])));
  const pick = (isLink: boolean) => Object.fromEntries(Object.entries(settings).filter(([key]) => learned.has(key) === isLink));
  return { link: pick(true), others: pick(false) };
}

const decisionsOn = (adapters: ConnectorConfig['adapters']) =>
  Object.fromEntries(Object.entries(adapters).map(([id, { enabled, settings }]) => [id, { enabled, link: partsOf(id, settings).link }]));

/** Notes which chats the owner allows, before the connectors are written. Must not run twice at once. */
export const noteChatBans = (adapters: ConnectorConfig['adapters'], home: string): Promise<void> => bans.note(decisionsOn(adapters), home);

/** Notes the same of connectors that were read, where nothing is noted yet: a chat that is shut keeps the owner's last decision. */
export const noteEarlierChatBans = ({ adapters }: ConnectorConfig, home: string): Promise<void> =>
  bans.noteEarlier(decisionsOn(adapters), home);

/**
 * The connectors as they count, the same ones where the owner has decided nothing else since. One with another link than his last is off
 * and has none, so that switching it on asks for his code. So is one that he has never decided about, when it comes in a file that is not
 * sealed: any program can write that, and only the first that a home has is from an older release.
 */
export async function applyChatBans(config: ConnectorConfig, home: string, isSealed: boolean): Promise<ConnectorConfig> {
  const decisions = new Map(Object.entries(await bans.read(home)));
  const isTrusted = isSealed || !(await bans.exists(home));
  const inForce = Object.entries(config.adapters).map(([id, { enabled, settings }]) => {
    const last = decisions.get(id);
    const { link, others } = partsOf(id, settings);
    const isLast = last === undefined ? isTrusted : isDeepStrictEqual(link, last.link);
    return [id, { enabled: enabled && isLast && last?.enabled !== false, settings: isLast ? settings : others }] as const;
  });
  const adapters = Object.fromEntries(inForce);
  return isDeepStrictEqual(adapters, config.adapters) ? config : { ...config, adapters };
}
