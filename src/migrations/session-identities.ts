// The registry of Session identities as the migrations find it.
import { join } from 'node:path';
import * as z from 'zod';

export const identitiesPath = (launcherRoot: string): string => join(launcherRoot, 'state', 'resume-identities.json');

const identitySchema = z.looseObject({
  resumeId: z.string(),
  wsId: z.string(),
  agent: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
});
export type Identity = z.infer<typeof identitySchema>;

/** The records with all their members. */
export const checkedIdentities = (records: readonly unknown[]): Identity[] =>
  records.map((record) => {
    if (!identitySchema.safeParse(record).success) throw new Error('resume-identities.json contains an invalid record');
    return record as Identity;
  });
