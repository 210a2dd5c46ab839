import { isMutation, refusalOfChange } from '@corvask/base/agents-program.ts';
import { identifyCaller, type Trust } from '@corvask/base/caller.ts';
import { isForOtherProject, otherProjectMessage, PROJECT_HEADER } from '@corvask/base/project-header.ts';
import { SERVER_KEY_HEADER } from '@corvask/base/server-address.ts';
import type { HttpBindings } from '@hono/node-server';
import type { MiddlewareHandler } from 'hono';
import { HttpError } from './http-error.ts';
import type { Served } from './listen.ts';

/** The door of a listener that has no login: only the owner finds the application behind it. */
export const ownerOnly = (name: string, app: Served, trust?: Trust): Served => ({
  fetch: async (request, peer) =>
    (await identifyCaller((peer as HttpBindings).incoming, trust)) === 'owner'
      ? app.fetch(request, peer)
      : Response.json({ error: `The ${name} answers only the owner's programs on this machine` }, { status: 403 }),
});

/** The door of a socket between our own servers. Agents run as the owner, and could open it. */
export const keyHoldersOnly = (name: string, app: Served, key: string): Served => ({
  fetch: (request, peer) =>
    request.headers.get(SERVER_KEY_HEADER) === key
      ? app.fetch(request, peer)
      : Response.json({ error: `The ${name} answers only Brivora itself here` }, { status: 403 }),
});

/** Lets no program of an agent change what is behind it: agents have tools of their own, which ask whether they may. */
export const refuseAgentChanges: MiddlewareHandler = async (c, next) => {
  const refusal = isMutation(c.req) ? await refusalOfChange((c.env as HttpBindings).incoming) : undefined;
  return refusal === undefined ? next() : c.json({ error: refusal }, 403);
};

/** Refuses what was meant for the system of another home. */
export const ownHomeOnly =
  (project: string): MiddlewareHandler =>
  (c, next) => {
    if (isForOtherProject(c.req.header(PROJECT_HEADER), project)) throw new HttpError(409, otherProjectMessage);
    return next();
  };
