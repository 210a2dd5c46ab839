// The page for all systems passes on what the owner enters there. A system that has ended leaves its port, and another program could take
// orders and keys in its place.
import { once } from 'node:events';
import type { ClientRequest, OutgoingHttpHeaders } from 'node:http';
import type { Socket } from 'node:net';
import { refusalOfChange } from './agents-program.ts';
import { isOwnService } from './connection-user.ts';
import { PROJECT_HEADER } from './project-header.ts';

interface ServiceRequest {
  headers: OutgoingHttpHeaders;
  /** Lies where only the owner's programs can listen. */
  socketPath?: string | undefined;
}

/**
 * To be awaited before anything is written to a request. Throws when it names a home of the owner's, and a program that can't be his, or one
 * of an agent, answers there.
 */
export async function assertOwnService(request: ClientRequest, { headers, socketPath }: ServiceRequest): Promise<void> {
  if (headers[PROJECT_HEADER] === undefined || socketPath !== undefined) return;
  const [socket] = (await once(request, 'socket')) as [Socket];
  if (socket.connecting) await once(socket, 'connect');
  if (!(await isOwnService(socket)) || (await refusalOfChange({ headers: {}, socket }))) {
    const message = `Another program answers at port ${socket.remotePort}, where a service of Brivora should. Nothing was sent to it.`;
    throw Object.assign(new Error(message), { code: 'ECONNREFUSED' });
  }
}
