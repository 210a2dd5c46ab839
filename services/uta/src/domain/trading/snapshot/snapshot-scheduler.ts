import { createPump, type Pump } from '#src/core/pump.ts';
import type { SnapshotService } from './snapshot-service.ts';

export interface SnapshotSchedulerOptions {
  snapshotService: Pick<SnapshotService, 'takeAllSnapshots'>;
  config: { enabled: boolean; every: string };
}

/** Takes snapshots of all accounts at the interval that the owner has set. */
export const createSnapshotScheduler = ({ snapshotService, config }: SnapshotSchedulerOptions): Pick<Pump, 'start' | 'stop' | 'runNow'> =>
  createPump({ ...config, name: 'snapshot', onTick: () => snapshotService.takeAllSnapshots('scheduled') });
