// What keeps the sixth week of a runtime like its first. It is done each hour, since a computer may be awake for less than a day at a time.
import type { Clock } from '@corvask/base/clock.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { createPump } from '#src/core/pump.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import { removeOldLogs } from '../headless/old-logs.ts';
import { issueAssigneeResumeId } from '../issues/issue-assignee.ts';
import { isFireable } from '../issues/issue-document.ts';
import type { ScheduledWork } from '../issues/trouble-reports.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';
import type { WebSessionHost } from '../web-session/web-session-host.ts';
import type { SessionEnd } from './session-end.ts';

export interface HourlyUpkeepOptions extends Pick<SessionEnd, 'pauseSession'> {
  headlessLogsDir: string;
  scheduledWork: () => Promise<ScheduledWork[]>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  webHost: Pick<WebSessionHost, 'unused'>;
  sessionRegistry: Pick<SessionRegistry, 'findById'>;
  log: Pick<StructuredLogger, 'warn'>;
  clock: Clock;
}

/** After so long, the process of a conversation that rests is ended. It goes on in a new one with the owner's next words. */
const UNUSED_MS = 86_400_000;

export function startHourlyUpkeep(options: HourlyUpkeepOptions) {
  const { scheduledWork, resumeRegistry, adapters, webHost, sessionRegistry, log, clock } = options;
  let lastLooked = -Infinity;
  const jobs = {
    /** Once a day, since it looks at each of them. */
    async oldLogs() {
      if (clock.now() - lastLooked < 86_400_000) return;
      lastLooked = clock.now();
      await removeOldLogs(options.headlessLogsDir, lastLooked);
    },
    async unusedConversations() {
      for (const recordId of webHost.unused(UNUSED_MS)) {
        const record = sessionRegistry.findById(recordId);
        if (record !== undefined) await options.pauseSession(record, 'pause');
      }
    },
    /** Some agent programs delete what was not used for a while, and a monthly Issue goes on in its conversation. */
    async conversationsOfSchedules() {
      for (const { issue } of await scheduledWork()) {
        const { agent = '', agentSessionId } = resumeRegistry.get(issueAssigneeResumeId(issue.assignee) ?? '') ?? {};
        if (agentSessionId === undefined || !isFireable(issue)) continue;
        ifPossible(() => adapters.get(agent)?.keepConversation?.(agentSessionId)); // its file may be another user's
      }
    },
  };
  const attempt = (job: keyof typeof jobs) => jobs[job]().catch((err: unknown) => log.warn('upkeep.failed', { job, err }));
  const onTick = async () => {
    for (const job of Object.keys(jobs) as (keyof typeof jobs)[]) await attempt(job);
  };
  const pump = createPump({ name: 'hourly-upkeep', every: '1h', onTick, clock });
  pump.start();
  // The computer may have been off for weeks, and the first agent that starts deletes what is old.
  const started = attempt('conversationsOfSchedules');
  return {
    async stop() {
      await Promise.all([pump.stop(), started]);
    },
  };
}
