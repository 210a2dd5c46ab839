// `session` and `protocol`: a session answers the schemes that were registered with it, and no other session's.
import { readFile } from 'node:fs/promises';
import type { ClientRequest } from 'node:http';
import type { CustomScheme, Protocol, Session as Real } from 'electron';
import { life, system } from './system.ts';

type Answering = Parameters<Protocol['handle']>[1];
type PermissionHandler = NonNullable<Parameters<Real['setPermissionRequestHandler']>[0]>;

export class Session {
  readonly schemes = new Map<string, Answering>();
  readonly partition: string;
  constructor(partition: string) {
    this.partition = partition;
  }
  readonly protocol = {
    handle: (scheme: string, answering: Answering) => {
      if (this.schemes.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
      this.schemes.set(scheme, answering);
    },
    unhandle: (scheme: string) => void this.schemes.delete(scheme),
    isProtocolHandled: (scheme: string) => this.schemes.has(scheme),
  } satisfies Partial<Protocol>;
  /** What a frame that asks is allowed: everything, unless the shell decides. */
  decide: PermissionHandler = (_contents, _permission, callback) => callback(true);
  setPermissionRequestHandler = (handler: PermissionHandler | null) => void (this.decide = handler ?? this.decide);
  resolveProxy = () => Promise.resolve(system.proxy);
  /** What the shell itself has asked for through this session. */
  readonly requests = new Set<ClientRequest>();
  async closeAllConnections(): Promise<void> {
    for (const request of this.requests) {
      request.destroy();
      request.emit('error', new Error('net::ERR_ABORTED'));
    }
  }
  /** As a page of this session asks for something. */
  fetch: Real['fetch'] = async (input, init) => {
    const request = new Request(input, init);
    if (request.url.startsWith('file:')) return new Response(await readFile(new URL(request.url)));
    const answering = this.schemes.get(new URL(request.url).protocol.slice(0, -1));
    return answering === undefined ? fetch(request) : await answering(request);
  };
}

const sessions = new Map<string, Session>();
export const session = {
  fromPartition(partition: string): Session {
    const known = sessions.get(partition) ?? new Session(partition);
    sessions.set(partition, known);
    return known;
  },
  get defaultSession(): Session {
    return session.fromPartition('');
  },
};
/** As a browser asks that knows of no sessions: the first one that answers the scheme does. */
export async function answerPage(request: Request): Promise<Response> {
  const scheme = new URL(request.url).protocol.slice(0, -1);
  const answering = [...sessions.values()].find(({ schemes }) => schemes.has(scheme));
  if (answering === undefined) throw new Error(`Nothing answers ${scheme}:`);
  return answering.fetch(request);
}
export const forgetSessions = () => sessions.clear();

export const protocol = {
  /** The schemes registered before the start. */
  privileged: [] as CustomScheme[],
  registerSchemesAsPrivileged(schemes: CustomScheme[]): void {
    if (!life.mayRegister) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    protocol.privileged = schemes;
  },
  handle: (scheme: string, answering: Answering) => session.defaultSession.protocol.handle(scheme, answering),
  unhandle: (scheme: string) => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => session.defaultSession.protocol.isProtocolHandled(scheme),
};
