import { existsSync } from 'node:fs';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { builtinConnector, builtinConnectorHasCapability } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { IssueWhen } from '#src/core/schedule.ts';
import {
  connectorDeskTrouble,
  createConnectorDesk,
  disableConnectorDesk,
  findConnectorDesks,
  updateConnectorDesk,
  type ConnectorDesk,
} from '../issues/connector-desk.ts';
import type { WorkspaceCatalog } from '../lifecycle/workspace-catalog.ts';
import type { WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import { resumeObstacle, type ResumeRegistry } from '../sessions/resume-registry.ts';

/** Why a connector's desk cannot be changed as asked. */
class ConnectorDeskError extends Error {
  constructor(
    name: 'ConnectorDeskUnsupported' | 'ConnectorDeskConflict' | 'ConnectorDeskInvalid' | 'ConnectorDeskNotFound',
    message: string,
  ) {
    super(message);
    this.name = name;
  }
}

/** The desks of all connectors, each the owner's chat with one Session. Changes take turns, since a connector has one desk. */
export function createConnectorDesks({
  registry,
  catalog,
  resumeRegistry,
}: {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  catalog: Pick<WorkspaceCatalog, 'setChats'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
}) {
  const changes = new WriteQueue();
  const canGoOn = (resumeId: string): boolean => resumeObstacle(resumeRegistry.get(resumeId)) === undefined;

  const connectorDesk = async (connectorId: string): Promise<ConnectorDesk | undefined> =>
    (await findConnectorDesks(registry.list(), connectorId))[0];

  /** To this workspace, or to none. */
  const giveChat = (connectorId: string, wsId?: string): Promise<void> =>
    catalog.setChats(({ id, chats = [] }) => [...chats.filter((chat) => chat !== connectorId), ...(id === wsId ? [connectorId] : [])]);

  return {
    /**
     * Takes over from homes of earlier releases which desks have answered there. To be called before agents work. One whose drive is away is asked
     * when it is back.
     */
    noteChats: async (): Promise<void> => {
      if (registry.list().every(({ chats }) => chats !== undefined)) return;
      const desks = await findConnectorDesks(registry.list());
      const chatsIn = (id: string) => desks.flatMap(({ wsId, connectorId }) => (wsId === id ? [connectorId] : []));
      await catalog.setChats(({ id, activeDir, chats }) => chats ?? (existsSync(activeDir) ? chatsIn(id) : undefined));
    },

    connectorDesk,
    connectorDeskTrouble: (connectorId: string) => connectorDeskTrouble(registry.list(), connectorId),

    createConnectorDesk: (connectorId: string, wsId: string): Promise<ConnectorDesk> =>
      changes.run(async () => {
        const connector = builtinConnector(connectorId);
        if (connector === undefined || !builtinConnectorHasCapability(connectorId, 'desk')) {
          throw new ConnectorDeskError('ConnectorDeskUnsupported', `Connector ${connectorId} does not support chat`);
        }
        const { label } = connector;
        const workspace = registry.get(wsId);
        if (workspace === undefined) throw new ConnectorDeskError('ConnectorDeskNotFound', `workspace not found: ${wsId}`);
        const created = await createConnectorDesk({ connectorId, label, workspace, workspaces: registry.list(), canGoOn });
        if (created.ok) {
          await giveChat(connectorId, wsId);
          return { wsId, dir: workspace.dir, connectorId, issue: created.issue };
        }
        if (created.reason === 'invalid') throw new Error(created.error);
        throw new ConnectorDeskError('ConnectorDeskConflict', `Chat on ${label} already exists as ${created.wsId}/${created.id}`);
      }),

    updateConnectorDesk: (
      connectorId: string,
      patch: { what?: string | undefined; when?: IssueWhen | undefined },
    ): Promise<ConnectorDesk> =>
      changes.run(async () => {
        const desk = await connectorDesk(connectorId);
        if (desk === undefined) throw new ConnectorDeskError('ConnectorDeskNotFound', 'Chat not found');
        const updated = await updateConnectorDesk(desk.dir, desk.issue.id, patch);
        if (updated.ok) return { ...desk, issue: updated.issue };
        if (updated.reason === 'not_found') throw new ConnectorDeskError('ConnectorDeskNotFound', 'Chat not found');
        throw new ConnectorDeskError('ConnectorDeskInvalid', updated.error);
      }),

    /** Gives the desk that was turned off; undefined when there was none. */
    disableConnectorDesk: (connectorId: string): Promise<ConnectorDesk | undefined> =>
      changes.run(async () => {
        const desk = await connectorDesk(connectorId);
        await giveChat(connectorId);
        if (desk === undefined) return undefined;
        const disabled = await disableConnectorDesk(desk.dir, desk.issue.id);
        return disabled.ok ? { ...desk, issue: disabled.issue } : desk;
      }),
  };
}
