/*
 * Serves each market reference board as JSON under a GET path of its own. A failing board is
 * answered with 502 and the message of its error. Only the calendar reads something from the
 * query.
 */
import { errorMessage } from '@corvask/base/error-code.ts';
import { Hono } from 'hono';
import { failures, HttpError } from '../../core/http-error.ts';
import type { MarketData } from '../../domain/market-data/market-data.ts';
import { keyedBoards } from '../../domain/market-data/reference/reference-data.ts';

/**
 * `missingKey` is asked on each request to '/', not once when the routes are made.
 */
export const createReferenceRoutes = ({ reference, missingKey }: Pick<MarketData, 'reference' | 'missingKey'>) =>
  new Hono()
    .onError(failures({}, (error) => new HttpError(502, errorMessage(error))))
    /** The boards that wait for a key, with the provider that wants it. */
    .get('/', (c) => c.json(Object.fromEntries(Object.entries(keyedBoards).filter(([, provider]) => missingKey(provider) !== undefined))))
    .get('/movers', async (c) => c.json(await reference.movers()))
    .get('/calendar', async (c) => {
      const asked = c.req.query('days');
      // Text that is no number gives NaN, which `||` turns into 14, as it does with '0'. The rest
      // is held between 1 and 60, so '100' gives 60 and '-5' gives 1. A missing or empty query
      // leaves `days` undefined, and the choice to the board.
      const days = asked ? Math.min(Math.max(Number(asked) || 14, 1), 60) : undefined;
      return c.json(await reference.calendar({ days }));
    })
    .get('/term-structure', async (c) => c.json(await reference.termStructure()))
    .get('/fed', async (c) => c.json(await reference.fed()))
    .get('/shipping', async (c) => c.json(await reference.shipping()))
    .get('/global-macro', async (c) => c.json(await reference.globalMacro()))
    .get('/valuation', async (c) => c.json(await reference.valuation()))
    .get('/macro', async (c) => c.json(await reference.macro()));
