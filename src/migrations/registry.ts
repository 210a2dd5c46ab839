import { migration as workspaceSessionRuntimeBindings } from './0039_workspace_session_runtime_bindings/migration.ts';
import { migration as unifiedSessionRecords } from './0040_unified_session_records/migration.ts';
import { migration as connectorDeskFlag } from './0041_connector_desk_flag/migration.ts';
import { migration as workspaceDefaultAgent } from './0042_workspace_default_agent/migration.ts';
import { migration as inboxMarkdownBody } from './0043_inbox_markdown_body/migration.ts';
import { migration as dispatchCommunication } from './0044_dispatch_communication/migration.ts';
import type { MigrationRecord } from './migration.ts';

/** Every migration, in the order in which they are applied. */
export const REGISTRY: readonly MigrationRecord[] = [
  workspaceSessionRuntimeBindings,
  unifiedSessionRecords, // reads the identity registry in the form that the one before leaves behind
  connectorDeskFlag,
  workspaceDefaultAgent,
  inboxMarkdownBody,
  dispatchCommunication,
];
