/*
 * Maps connector ids to their definitions and factories, so that the host can ask what is known
 * and have a new adapter made for each installation.
 */
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import type { ConnectorAdapter, ConnectorAdapterRegistration } from './connector-adapter.ts';

/** The adapters that this service can run, in the order in which they were registered. */
export class ConnectorRegistry {
  readonly #registrations = new Map<string, ConnectorAdapterRegistration>();

  register(registration: ConnectorAdapterRegistration): void {
    const { id } = registration.definition;
    if (this.#registrations.has(id)) throw new Error(`Connector adapter already registered: ${id}`);
    this.#registrations.set(id, registration);
  }

  create(id: string): ConnectorAdapter {
    const adapter = this.#registrations.get(id)?.create();
    if (adapter === undefined) throw new Error(`Unknown connector adapter: ${id}`);
    // The host files an adapter under the id it asked for, while health records come from the
    // adapter itself. A mismatch has to fail here, before anything is installed.
    if (adapter.id !== id) throw new Error(`Connector adapter factory mismatch: expected ${id}, got ${adapter.id}`);
    return adapter;
  }

  definitions(): ConnectorDefinition[] {
    // The array is new with each call, but the definitions in it are the registered objects
    // themselves.
    return Array.from(this.#registrations.values(), ({ definition }) => definition);
  }

  has(id: string): boolean {
    return this.#registrations.has(id);
  }
}
