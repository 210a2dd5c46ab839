import { projectHeaders } from '@corvask/base/project-header.ts';
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import type { Destination } from './relay-forwarding.ts';
import type { Endpoint } from './runtime-client.ts';

/** The system that the owner works with now. */
export interface RelayTarget {
  machine: string;
  machineName: string;
  project: string;
  projectName: string;
  /** The id of the home, sent with each request: the system of another home refuses what was not meant for it. */
  id: string | undefined;
  endpoint: Endpoint;
  /** Ends the way to another computer. */
  abort?: AbortController;
}

type SystemKeys = Pick<RelayTarget, 'machine' | 'project'>;
type ReachableTarget = SystemKeys & Pick<RelayTarget, 'id' | 'endpoint'>;

/** The lengths keep two systems apart whose names run into each other. */
const cookiePrefix = ({ machine, project }: SystemKeys): string => `nerith_${machine.length}_${machine}_${project.length}_${project}_`;

const namespaceCookie = (cookie: string, target: SystemKeys): string =>
  /^[^=;]+=/.test(cookie) ? `${cookiePrefix(target)}${cookie}` : cookie;

const withheldHeaders = ['connection', 'proxy-connection', 'cookie'];

function upstreamHeaders({ headers }: IncomingMessage, target: ReachableTarget, isSurface: boolean): OutgoingHttpHeaders {
  const passedHeaders = Object.fromEntries(Object.entries(headers).filter(([name]) => !withheldHeaders.includes(name)));
  const prefix = cookiePrefix(target);
  const cookies = (headers.cookie ?? '')
    .split(';')
    .map((part) => part.trim())
    .filter((part) => part.startsWith(prefix))
    .map((part) => part.slice(prefix.length));
  return {
    ...passedHeaders,
    ...(!isSurface && {
      host: new URL(target.endpoint.url).host,
      ...(headers.origin !== undefined && { origin: target.endpoint.url }),
      ...(target.id !== undefined && projectHeaders(target.id)),
    }),
    ...(cookies.length > 0 && { cookie: cookies.join('; ') }),
  };
}

/** The pages that agents serve go by their host names, which the system there knows. */
export const destinationOf = (target: ReachableTarget, isSurface: boolean): Destination => ({
  endpoint: target.endpoint,
  headers: (incoming) => upstreamHeaders(incoming, target, isSurface),
  setCookie: (cookie) => namespaceCookie(cookie, target),
  // All systems answer under one address. A script from one of them could trade in the others, and install on every machine.
  ...(!isSurface && { policy: 'sandbox' }),
});

/** A server for those who work on the interface. It gets no login of the owner's, and leaves nothing in his browser. */
export const developmentDestination = (origin: string): Destination => ({
  endpoint: { url: origin },
  headers: ({ headers: { cookie: _cookie, authorization: _authorization, connection: _connection, ...headers } }) => ({
    ...headers,
    host: new URL(origin).host,
    ...(headers.origin !== undefined && { origin }),
  }),
  setCookie: () => undefined,
});
