import { inboxAskFactory, issueAskFactory } from './artifact-requests.ts';
import { provenanceShowFactory, sessionRenameFactory, sessionSignatureFactory } from './accountability.ts';
import {
  conversationAskFactory,
  conversationAwaitFactory,
  conversationCollectFactory,
  conversationCreateFactory,
  conversationReadFactory,
} from './conversations.ts';
import { entitySearchFactory, entityUpsertFactory } from './entities.ts';
import { issueListFactory, issueRetryFactory, issueRunNowFactory, issueShowFactory } from './issue-board.ts';
import { issueCommentFactory, issueCreateFactory, issueUpdateFactory } from './issues.ts';
import { inboxPushFactory, inboxReadFactory } from './inbox.ts';
import { workspaceListFactory, workspacePathFactory, workspaceSessionsFactory } from './peers.ts';
import { nerithHarnessUpgradeFactory, workspaceTemplateUpgradeFactory } from './upgrades.ts';
import type { WorkspaceToolFactory } from './workspace-tool.ts';

/** Everything that agents can do in and between workspaces, in the order in which it is listed to them. */
export const workspaceToolFactories: readonly WorkspaceToolFactory[] = [
  inboxPushFactory,
  inboxReadFactory,
  workspacePathFactory,
  workspaceSessionsFactory,
  workspaceListFactory,
  workspaceTemplateUpgradeFactory,
  nerithHarnessUpgradeFactory,
  entityUpsertFactory,
  entitySearchFactory,
  issueUpdateFactory,
  issueCommentFactory,
  issueCreateFactory,
  issueListFactory,
  issueShowFactory,
  issueRunNowFactory,
  issueRetryFactory,
  sessionSignatureFactory,
  sessionRenameFactory,
  provenanceShowFactory,
  conversationCreateFactory,
  conversationAskFactory,
  conversationAwaitFactory,
  conversationCollectFactory,
  conversationReadFactory,
  inboxAskFactory,
  issueAskFactory,
];
