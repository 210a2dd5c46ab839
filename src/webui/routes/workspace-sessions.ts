import { Hono } from 'hono';
import { quickChatRoutes } from './quick-chat.ts';
import { resumeRoutes } from './resumes.ts';
import { sessionOpeningRoutes } from './session-opening.ts';
import { answerSessionError } from './session-refusals.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { sessionRoutes } from './sessions.ts';
import { webConversationRoutes } from './web-conversations.ts';
import { workspaceManagerRoutes } from './workspace-manager.ts';

/** Everything that starts, shows and ends Sessions. Mounted under `/api/workspaces`. */
export function createWorkspaceSessionRoutes(options: SessionRouteOptions) {
  const routers = [quickChatRoutes, workspaceManagerRoutes, sessionRoutes, webConversationRoutes, sessionOpeningRoutes, resumeRoutes];
  return routers.reduce((all, router) => all.route('/', router(options)), new Hono().onError(answerSessionError));
}
