import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import type { MachineInventory, ProjectInventory } from './inventory-record.ts';
import type { Destination } from './relay-forwarding.ts';

/** The system that the owner works with now. */
export interface RelayTarget {
  machine: string;
  machineName: string;
  project: string;
  projectName: string;
  /** Its own address on this computer, or this end of the way to another one. */
  endpoint: string;
  inventory: { machine: MachineInventory; project: ProjectInventory };
  /** Ends the way to another computer. */
  abort?: AbortController;
}

type Named = Pick<RelayTarget, 'machine' | 'project'>;

/** The lengths keep two systems apart whose names run into each other. */
export const cookiePrefix = ({ machine, project }: Named): string => `nerith_${machine.length}_${machine}_${project.length}_${project}_`;

const namespaceCookie = (cookie: string, target: Named): string => (/^[^=;]+=/.test(cookie) ? `${cookiePrefix(target)}${cookie}` : cookie);

const forbidden = ['connection', 'proxy-connection', 'cookie'];

function headersFor({ headers }: IncomingMessage, target: Pick<RelayTarget, 'endpoint'> & Named, isSurface: boolean): OutgoingHttpHeaders {
  const passed = Object.fromEntries(Object.entries(headers).filter(([name]) => !forbidden.includes(name)));
  const prefix = cookiePrefix(target);
  const cookies = (headers.cookie ?? '')
    .split(';')
    .map((part) => part.trim())
    .filter((part) => part.startsWith(prefix))
    .map((part) => part.slice(prefix.length));
  return {
    ...passed,
    ...(!isSurface && { host: new URL(target.endpoint).host, ...(headers.origin !== undefined && { origin: target.endpoint }) }),
    ...(cookies.length > 0 && { cookie: cookies.join('; ') }),
  };
}

/** The pages that agents serve go by their host names, which the system there knows. */
export const destinationOf = (target: Pick<RelayTarget, 'endpoint'> & Named, isSurface: boolean): Destination => ({
  endpoint: target.endpoint,
  headers: (incoming) => headersFor(incoming, target, isSurface),
  setCookie: (cookie) => namespaceCookie(cookie, target),
  // All systems answer under one address. A script from one of them could trade in the others, and install on every machine.
  ...(!isSurface && { policy: 'sandbox' }),
});

/** A server for those who work on the interface. It gets no login of the owner's, and leaves nothing in his browser. */
export const developmentDestination = (origin: string): Destination => ({
  endpoint: origin,
  headers: ({ headers: { cookie: _cookie, authorization: _authorization, connection: _connection, ...headers } }) => ({
    ...headers,
    host: new URL(origin).host,
    ...(headers.origin !== undefined && { origin }),
  }),
  setCookie: () => undefined,
});
