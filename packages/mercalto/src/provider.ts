import { errorMessage } from '@corvask/base/error-code.ts';
import type * as z from 'zod';
import { MarketDataError } from './market-data-error.ts';

/** A record of a provider's answer, or the query that it answers. */
export type Row = Record<string, unknown>;

export interface ProviderCall {
  /** Ends with the call, and takes its turn among the provider's requests. */
  fetch: typeof fetch;
  /** The JSON that an address answers with success, checked. */
  json: <S extends z.ZodType>(url: URL | string, schema: S, init?: RequestInit) => Promise<z.output<S>>;
  /** The text that an address answers with success. */
  text: (url: URL | string, init?: RequestInit) => Promise<string>;
  /** The value of a credential field that the provider names; fails when the owner has not entered it. */
  key: (field: string) => string;
  /** The same for a provider that also answers without one. */
  optionalKey: (field: string) => string | undefined;
  /** Settles after so many milliseconds, as long as the call goes on. */
  pause: (ms: number) => Promise<void>;
  /** Milliseconds since 1970. */
  now: () => number;
  /** Gives a call of its own, with its own time, for what goes on when this one has been answered. */
  apart: <T>(task: (call: ProviderCall) => Promise<T>) => Promise<T>;
}

export interface VendorMeta {
  coverage: string;
  howToUse: string;
}

/** A source of market data: one file each. */
export interface Provider {
  /** What people call it stands in `source-names.ts`. */
  name: string;
  website: string;
  /** The credential fields that it needs, each with the setting that the owner fills in. */
  keys?: Readonly<Record<string, string>>;
  /** For those that take part in symbol searches. */
  vendorMeta?: VendorMeta;
  /** What it supplies, by model. */
  models: Readonly<Record<string, Supply>>;
}

export type Supply = (params: Row, call: ProviderCall) => Promise<Row[]>;

/** A model whose query is checked first. */
export const supply =
  <S extends z.ZodType>(query: S, answer: (query: z.output<S>, call: ProviderCall) => Promise<Row[]>): Supply =>
  async (params, call) => {
    const parsed = query.safeParse(params);
    if (!parsed.success) throw new MarketDataError('invalid_query', errorMessage(parsed.error));
    return answer(parsed.data, call);
  };
