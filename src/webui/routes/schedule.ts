import { Hono } from 'hono';
import type { ScheduleSnapshot } from '../../workspaces/schedule/schedule-scanner.ts';

/** When what runs by itself. */
export const createScheduleRoutes = ({ scheduleSnapshot }: { scheduleSnapshot: () => Promise<ScheduleSnapshot> }): Hono =>
  new Hono().get('/', async (c) => c.json(await scheduleSnapshot()));
