// The chat channels of the browser interface: "default" and any number that the owner adds, each with a transcript.
import { randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import { readJson, updateJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { notReadableText, readStored, ownerNoticeLog } from './stored-file.ts';
import { SessionStore } from './session-store.ts';

export const webSubchannelSchema = z.object({
  id: z.string().regex(/^[a-z0-9-_]+$/, 'id must be lowercase alphanumeric with hyphens/underscores'),
  label: z.string().min(1),
  systemPrompt: z.string().optional(),
  profile: z.string().optional(),
  /** Besides those that are disabled everywhere. */
  disabledTools: z.array(z.string()).optional(),
});
export type WebSubchannel = z.infer<typeof webSubchannelSchema>;
const listSchema = z.array(webSubchannelSchema);

/** What a caller wants of a channel; it is checked when the list is written. */
export type ChannelFields = Partial<Record<'label' | 'systemPrompt' | 'profile' | 'disabledTools', unknown>>;

const channelsPath = (home: string): string => resolve(home, 'data/config/web-subchannels.json');

/** The channels that were added or edited, the oldest first. */
export const readWebSubchannels = (home: string): Promise<WebSubchannel[]> => readJson(channelsPath(home), listSchema, []);

export type WebChannels = Awaited<ReturnType<typeof openWebChannels>>;

/** Opens the transcripts of all channels. A list that cannot be used is set aside, and the owner is told. */
export async function openWebChannels(home: string) {
  const transcripts = new Map<string, SessionStore>();
  const openTranscript = async (id: string) => {
    const transcript = new SessionStore(`web/${id}`, resolve(home, 'data/sessions'));
    await transcript
      .restore()
      .catch((error: unknown) => ownerNoticeLog(home).tellOwner('web_channels.not_readable', notReadableText(transcript.filePath, error)));
    transcripts.set(id, transcript);
  };
  const known = await readStored(channelsPath(home), (content) => listSchema.parse(content), ownerNoticeLog(home));
  for (const { id } of withDefault(known ?? [])) await openTranscript(id);

  const writeWebSubchannels = (edit: (stored: WebSubchannel[]) => unknown[] | undefined) =>
    updateJson(channelsPath(home), listSchema, [], (stored) => {
      const edited = edit(stored);
      return edited && listSchema.parse(edited);
    });

  return {
    transcript: (id: string): SessionStore | undefined => transcripts.get(id),

    list: async (): Promise<WebSubchannel[]> => withDefault(await readWebSubchannels(home)),

    /** Undefined when a channel has that label already. */
    async create(label: string, fields: ChannelFields): Promise<WebSubchannel | undefined> {
      let id: string | undefined;
      const stored = await writeWebSubchannels((channels) => {
        if (withDefault(channels).some((channel) => channel.label.trim().toLowerCase() === label.toLowerCase())) return undefined;
        id = makeUniqueId(label, channels);
        return [...channels, { id, ...filled({ ...fields, label }) }];
      });
      if (id === undefined) return undefined;
      await openTranscript(id);
      return stored.find((channel) => channel.id === id);
    },

    /** Changes the fields that are given; an empty one is removed. Undefined when there is no such channel. */
    async update(id: string, fields: ChannelFields): Promise<WebSubchannel | undefined> {
      const stored = await writeWebSubchannels((channels) => {
        const channel = channels.find((one) => one.id === id);
        if (channel !== undefined) return channels.map((one) => (one === channel ? { id, ...filled({ ...one, ...fields }) } : one));
        if (id !== 'default') return undefined;
        const label = typeof fields.label === 'string' ? fields.label.trim() : '';
        return [...channels, { id, ...filled({ ...fields, label: label || defaultChannel.label }) }];
      });
      return stored.find((channel) => channel.id === id);
    },

    /** Keeps the transcript: a later channel of the same name goes on with it. */
    async remove(id: string): Promise<boolean> {
      let isListed = false;
      await writeWebSubchannels((channels) => {
        isListed = channels.some((channel) => channel.id === id);
        return isListed ? channels.filter((channel) => channel.id !== id) : undefined;
      });
      if (isListed) transcripts.delete(id);
      return isListed;
    },
  };
}

const defaultChannel: WebSubchannel = { id: 'default', label: 'Nerith' };

const withDefault = (stored: WebSubchannel[]): WebSubchannel[] => [
  stored.find(({ id }) => id === 'default') ?? defaultChannel,
  ...stored.filter(({ id }) => id !== 'default'),
];

const filled = ({ label, systemPrompt, profile, disabledTools }: ChannelFields) => ({
  label,
  ...(systemPrompt ? { systemPrompt } : {}),
  ...(profile ? { profile } : {}),
  ...(disabledTools && !(Array.isArray(disabledTools) && disabledTools.length === 0) ? { disabledTools } : {}),
});

function makeUniqueId(label: string, stored: WebSubchannel[]): string {
  const usedIds = new Set(['default', ...stored.map(({ id }) => id)]);
  const slug = slugify(label);
  let id = slug;
  for (let number = 2; usedIds.has(id); number += 1) id = `${slug}-${number}`;
  return id;
}

function slugify(label: string): string {
  const slug = label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40);
  return slug || `channel-${randomBytes(3).toString('hex')}`;
}
