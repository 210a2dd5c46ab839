// What agent CLIs print or store is outside input: these readers give undefined for whatever is not as expected.
import { asRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import type { CredentialWireShape } from '#src/core/credential.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';

export type ForeignObject = Record<string, unknown>;

export const asText = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

export const isPositive = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0;

/** The object that a JSON text, such as a line of output, holds. */
export const parseObject = (text: string): ForeignObject | undefined => asRecord(jsonValue(text));

/** The texts in what a message holds. */
export const textsIn = (content: unknown): string[] =>
  (Array.isArray(content) ? content : []).flatMap((part) => {
    const { type, text } = asRecord(part) ?? {};
    return type === 'text' ? (asText(text) ?? []) : [];
  });

/** The credential behind a provider of a program's own settings; undefined when they hold nothing. */
export function storedCred(
  { baseUrl, apiKey, headers, contextWindow, reasoning }: ForeignObject,
  wireShape: CredentialWireShape,
  model: string | null,
): WorkspaceAiCred | undefined {
  const token = bearerToken(headers);
  const cred: WorkspaceAiCred = {
    baseUrl: asText(baseUrl) ?? null,
    apiKey: asText(apiKey) ?? token ?? null,
    model,
    wireShape,
    ...(wireShape === 'anthropic' && { authMode: token === undefined ? 'x-api-key' : 'bearer' }),
    ...(isPositive(contextWindow) && { contextWindow }),
    ...(typeof reasoning === 'boolean' && { reasoning }),
  };
  return cred.baseUrl === null && cred.apiKey === null && cred.model === null ? undefined : cred;
}

/** The key in an `Authorization` header of that kind. */
function bearerToken(headers: unknown): string | undefined {
  const { Authorization: header, authorization } = asRecord(headers) ?? {};
  return /^bearer\s+(.+)$/i.exec(asText(header) ?? asText(authorization) ?? '')?.[1];
}
