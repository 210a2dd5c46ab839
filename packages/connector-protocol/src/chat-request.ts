// What the owner asks for in chat waits in the connector service until the runtime takes it, and is soon out of date.
import { text } from './record-fields.ts';

export const MAX_CONNECTOR_ACTION_REQUESTS = 20;
export const CONNECTOR_ACTION_TTL_MS = 60_000;
/** Prices and positions have moved by then, so he decides on nothing that he has read earlier. */
export const CONNECTOR_REVIEW_TTL_MS = 10 * 60_000;

/** What names a request in it and in its answers. */
export const requestIds = { requestId: text(64), connectorId: text(64) };

/** Whether a request or a review is too old to act on. One from the future is too, as is one without a readable time. */
export const isConnectorActionExpired = (createdAt: string, now: number, ttlMs = CONNECTOR_ACTION_TTL_MS): boolean =>
  !(Math.abs(now - Date.parse(createdAt)) <= ttlMs);
