// How the servers of a home reach one another: through sockets, which the system opens to the owner alone.
import { errorCode } from './error-code.ts';
import { projectHeaders } from './project-header.ts';

export interface ServerSocket {
  /** A local socket, or a named pipe on Windows. */
  path: string;
  /** Shows that a server asks: agents run as the owner, and can open the socket too. */
  key: string;
}

export interface ServerAddress {
  /** Where other programs ask. A server that was started without a supervisor is asked there by ours, too. */
  baseUrl: string;
  /** The home that the server must be of. */
  project: string;
  socket?: ServerSocket | undefined;
}

/** In the environment of the servers, and nowhere else. */
export const SERVER_KEY_VARIABLE = 'BRIVORA_SERVER_KEY';
export const SERVER_KEY_HEADER = 'x-brivora-server-key';

/** Undefined for a server that was started without a supervisor. */
export function socketFromEnv(
  env: NodeJS.ProcessEnv,
  variable: `BRIVORA_${'TOOL' | 'UTA' | 'CONNECTOR'}_SOCKET`,
): ServerSocket | undefined {
  const { [variable]: path, [SERVER_KEY_VARIABLE]: key } = env;
  return path && key ? { path, key } : undefined;
}

/** The way to a path of a server, for `requestLoopback`. */
export const requestTo = ({ baseUrl, project, socket }: ServerAddress, path: string) => ({
  url: baseUrl.replace(/\/+$/, '') + path,
  headers: { ...projectHeaders(project), ...(socket && { [SERVER_KEY_HEADER]: socket.key }) },
  socketPath: socket?.path,
});

/** Whether a call has failed since the server was killed: one that ends in order takes its socket away. */
export const wasServerKilled = ({ socket }: ServerAddress, error: unknown): boolean =>
  socket !== undefined && errorCode(error) === 'ECONNREFUSED';
