import { Hono } from 'hono';
import type { ScheduleSnapshot } from '../../workspaces/schedule/scheduled-issue.ts';

/** The scheduled Issues with their next runs. */
export const createScheduleRoutes = ({ scheduleSnapshot }: { scheduleSnapshot: () => Promise<ScheduleSnapshot> }): Hono =>
  new Hono().get('/', async (c) => c.json(await scheduleSnapshot()));
