import type { CliAdapter, WorkspacePrepareContext } from './cli-adapter.ts';

export const isAgentRuntime = <Adapter extends CliAdapter>(adapter: Adapter | undefined): adapter is Adapter =>
  adapter !== undefined && adapter.kind !== 'utility' && adapter.id !== 'shell';

/** Runs before every launch; a program without files to prepare is ready at once. */
export async function prepareAgentRuntimeWorkspace(adapter: CliAdapter, context: WorkspacePrepareContext): Promise<void> {
  await adapter.lifecycle?.prepareWorkspace?.(context);
}

export class AdapterRegistry {
  readonly #adapters = new Map<string, CliAdapter>();
  #default: CliAdapter | undefined;

  /** The first adapter is the default until another one is registered as such. */
  register(adapter: CliAdapter, options: { default?: boolean } = {}): void {
    if (this.#adapters.has(adapter.id)) throw new Error(`adapter already registered: ${adapter.id}`);
    if (isAgentRuntime(adapter) && adapter.sessionRuntime === undefined) {
      throw new Error(`agent adapter must implement Session runtime projection: ${adapter.id}`);
    }
    this.#adapters.set(adapter.id, adapter);
    if (options.default || this.#default === undefined) this.#default = adapter;
  }

  get(id: string): CliAdapter | undefined {
    return this.#adapters.get(id);
  }

  /** The adapter of that id, and the default one for none or an unknown id. */
  resolve(id?: string | null): CliAdapter {
    const adapter = this.#adapters.get(id ?? '') ?? this.#default;
    if (adapter === undefined) throw new Error('AdapterRegistry has no adapters registered');
    return adapter;
  }

  /** In the order of registration. */
  list(): CliAdapter[] {
    return [...this.#adapters.values()];
  }
}
