// What the service asks of the runtime, over the door that the agents' tools have too.
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { requestLoopback } from '@corvask/base/loopback-client.ts';
import { bodyUpTo } from '@corvask/base/response-body.ts';
import { requestTo, type ServerAddress } from '@corvask/base/server-address.ts';
import { connectorAttachment, connectorAttachmentSchema, type ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { MARKET_REFERENCE_COUNT } from '@corvask/connector-protocol/content-references.ts';
import type { ConnectorModelPanel, ConnectorModelRequest } from '@corvask/connector-protocol/session-model.ts';
import * as z from 'zod';

/** A file of 1 MiB in base64, and the JSON around it. */
const maxAnswerBytes = 1_500_000;
const limitMs = 10_000;

const mediaTypes = new Map(
  Object.entries({
    pdf: 'application/pdf',
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    webp: 'image/webp',
    csv: 'text/csv',
    txt: 'text/plain',
    md: 'text/markdown',
    html: 'text/html',
    json: 'application/json',
  }),
);

/** By the end of a file's name, or by the whole name when it has no dot. */
export const mediaType = (filename: string): string =>
  mediaTypes.get(filename.slice(filename.lastIndexOf('.') + 1).toLowerCase()) ?? 'application/octet-stream';

const workspaceFileSchema = z.object({ filename: z.string(), contentBase64: z.string() });
const toolResultSchema = z.object({
  content: z.array(z.object({ type: z.string(), text: z.string().optional() })),
  isError: z.boolean().optional(),
});

const price = z.number();
const barSchema = z.object({
  date: z.string().min(1),
  open: price,
  high: price,
  low: price,
  close: price,
  volume: z.number().min(0).nullable(),
});
/** The bars that a chart is drawn of, oldest first, and where they come from. */
const chartSchema = z.object({
  bars: z.array(barSchema).min(1).max(MARKET_REFERENCE_COUNT),
  meta: z.object({
    barId: z.string(),
    sourceId: z.string(),
    barCapability: z.string().optional(),
    freshness: z
      .object({ fetchedAt: z.string(), latestRecordAt: z.string().nullable(), delay: z.object({ status: z.string() }) })
      .optional(),
  }),
});
export type MarketSeries = z.infer<typeof chartSchema>;

/** Each call is made once; a runtime that is busy or gone fails it within ten seconds. */
export function createRuntimeClient(address: ServerAddress) {
  const fetchNerithJson = async (route: string, json?: unknown): Promise<{ status: number; text: string }> => {
    const signal = AbortSignal.timeout(limitMs);
    try {
      const { url, headers, socketPath } = requestTo(address, route);
      const response = await requestLoopback(url, {
        method: json === undefined ? 'GET' : 'POST',
        headers: { ...headers, 'content-type': 'application/json' },
        body: json === undefined ? undefined : JSON.stringify(json),
        signal,
        socketPath,
      });
      const answer = await bodyUpTo(maxAnswerBytes, { body: response });
      if (answer === undefined) throw new Error('Nerith response too large');
      return { status: response.statusCode ?? 0, text: answer.toString() };
    } catch (error) {
      throw signal.aborted ? new Error('Nerith request timed out', { cause: error }) : error;
    }
  };
  const get = async (route: string, query: Record<string, string>): Promise<unknown> => {
    const { status, text } = await fetchNerithJson(`${route}?${new URLSearchParams(query).toString()}`);
    if (status !== 200) throw unavailableError(status);
    return JSON.parse(text);
  };

  return {
    async fetchWorkspaceAttachment(workspaceId: string, path: string): Promise<ConnectorAttachment> {
      const answer = await get(`/cli/workspace-files/${encodeURIComponent(workspaceId)}`, { path });
      const { filename, contentBase64 } = workspaceFileSchema.parse(answer);
      return connectorAttachmentSchema.parse(connectorAttachment(filename, mediaType(filename), Buffer.from(contentBase64, 'base64')));
    },

    /** What a chart of this reference shows. */
    async readMarketSeries(reference: string): Promise<MarketSeries> {
      const { content, isError } = toolResultSchema.parse(await get('/cli/market-reference', { reference }));
      if (isError) throw new Error('Market data unavailable');
      const text = content.find(({ type }) => type === 'text')?.text;
      if (text === undefined) throw new Error('Market data missing');
      return chartSchema.parse(JSON.parse(text));
    },

    /** Asks for, or changes, the model of the Session behind a chat. The owner is shown why that is refused. */
    async sessionModel(connectorId: string, request: ConnectorModelRequest = {}): Promise<ConnectorModelPanel> {
      const { status, text } = await fetchNerithJson(`/cli/connector-model/${encodeURIComponent(connectorId)}`, request);
      if (status === 200) return JSON.parse(text) as ConnectorModelPanel;
      throw new Error((status === 400 && refusalIn(text)) || unavailableError(status).message);
    },
  };
}

const unavailableError = (status: number) => new Error(`Nerith resource unavailable (${status})`);

function refusalIn(text: string): string | undefined {
  const body = jsonValue(text);
  return isRecord(body) && typeof body['error'] === 'string' ? body['error'] : undefined;
}
