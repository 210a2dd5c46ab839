import { Hono } from 'hono';
import { refusal } from '../../core/http-error.ts';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { HeadlessTaskRecord, HeadlessTaskRegistry } from '../../workspaces/headless/task-registry.ts';
import { readStoredOutput } from '../../workspaces/headless/stored-output.ts';
import { resumeObstacle, type ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

const MAX_PAGE = 500;
const DEFAULT_PAGE = 100;
const MAX_TAIL_BYTES = 1_048_576;
const DEFAULT_TAIL_BYTES = 65_536;

const statuses = ['running', 'done', 'failed', 'interrupted'] as const;

export interface HeadlessTaskService extends Pick<WorkspaceService, 'headlessLogsDir' | 'headlessCapacity'> {
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'list' | 'count' | 'runningCount'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  adapters: Pick<AdapterRegistry, 'get'>;
}

/** A whole number above 0, or `fallback` for anything else. */
function positive(value: string | undefined, max: number, fallback: number): number {
  const number = Math.trunc(Number(value));
  return number > 0 ? Math.min(number, max) : fallback;
}

/** The recorded runs of agents. Mounted at `/api/headless`. */
export function createHeadlessRoutes({ headlessTasks, headlessLogsDir, headlessCapacity, resumeRegistry, adapters }: HeadlessTaskService) {
  const publicTask = ({ agentSessionId: _kept, ...task }: HeadlessTaskRecord) => ({
    ...task,
    resumable: resumeObstacle(resumeRegistry.get(task.resumeId)) === undefined,
  });
  const requireTask = (taskId: string): HeadlessTaskRecord => {
    const task = headlessTasks.get(taskId);
    if (task === null) throw refusal(404, 'not_found');
    return task;
  };
  return new Hono()
    .get('/', (c) => {
      const { wsId = '', status: asked, limit: wished, cursor } = c.req.query();
      const status = statuses.find((known) => known === asked);
      const limit = positive(wished, MAX_PAGE, DEFAULT_PAGE);
      const tasks = headlessTasks.list({ wsId, status, cursor, limit: limit + 1 });
      const hasMore = tasks.length > limit;
      const pageTasks = tasks.slice(0, limit);
      const count = (counted: (typeof statuses)[number]) =>
        status === undefined || status === counted ? headlessTasks.count({ wsId, status: counted }) : 0;
      return c.json({
        tasks: pageTasks.map(publicTask),
        page: { total: headlessTasks.count({ wsId, status }), hasMore, nextCursor: hasMore ? pageTasks.at(-1)?.taskId : null },
        summary: { done: count('done'), needsAttention: count('failed') + count('interrupted') },
        capacity: { running: headlessTasks.runningCount(), limit: headlessCapacity },
      });
    })
    .get('/:taskId', (c) => c.json(publicTask(requireTask(c.req.param('taskId')))))
    .get('/:taskId/output', async (c) => {
      const { taskId, status, agent } = requireTask(c.req.param('taskId'));
      const output = await readStoredOutput({
        logsDir: headlessLogsDir,
        taskId,
        isRunning: status === 'running',
        decoders: adapters.get(agent),
        tailBytes: positive(c.req.query('tailBytes'), MAX_TAIL_BYTES, DEFAULT_TAIL_BYTES),
      });
      return c.json({ taskId, status, ...output });
    });
}
