import type { InboxOrigin } from './inbox-origin.ts';
import type { Tool } from './tool-center.ts';

/** Whom the tools of one request serve. A subsystem adds the members that its tools need. */
export interface WorkspaceToolContext {
  workspaceId: string;
  workspaceLabel: string;
  /** The caller as the server knows it, never as the arguments say. Absent while tools are only listed. */
  origin?: InboxOrigin;
}

export interface WorkspaceToolFactory {
  name: string;
  build(context: WorkspaceToolContext): Tool;
}

/** The tools that belong to a workspace. They are built anew for each request. */
export class WorkspaceToolCenter {
  readonly #factories = new Map<string, WorkspaceToolFactory>();

  /** A factory registered again goes to the end. */
  register(factory: WorkspaceToolFactory): void {
    this.#factories.delete(factory.name);
    this.#factories.set(factory.name, factory);
  }

  build = (context: WorkspaceToolContext): Map<string, Tool> =>
    new Map(Array.from(this.#factories.values(), (factory) => [factory.name, factory.build(context)]));

  list = (): string[] => [...this.#factories.keys()];
}
