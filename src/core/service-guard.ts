import { isForOtherProject, otherProjectMessage, PROJECT_HEADER } from '@corvask/base/own-home.ts';
import type { HttpBindings } from '@hono/node-server';
import type { MiddlewareHandler } from 'hono';
import { HttpError } from './http-error.ts';
import { callerOf, isLocalRequest } from './local-pass.ts';

const reading = new Set(['GET', 'HEAD', 'OPTIONS']);

/**
 * The door of a service that answers only the programs of its own home on this machine. There is no login: what keeps web
 * pages out is that they cannot hide where they come from.
 */
export const serviceGuard =
  ({ project, name }: { project: string; name: string }): MiddlewareHandler =>
  (c, next) => {
    if (isForOtherProject(c.req.header(PROJECT_HEADER), project)) throw new HttpError(409, otherProjectMessage);
    const caller = callerOf((c.env as Partial<HttpBindings> | undefined)?.incoming, (header) => c.req.header(header));
    if (isLocalRequest(caller) && (caller.origin === undefined || reading.has(c.req.method))) return next();
    throw new HttpError(403, `The ${name} answers programs of this machine only, not web pages`);
  };
