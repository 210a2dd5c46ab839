import { resolve } from 'node:path';
import { exclusively, readJson, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';

const onByDefault = z.boolean().default(true);
const updatePreferencesSchema = z.object({
  autoCheckApp: onByDefault,
  autoUpdateVerdane: onByDefault,
  autoUpdateAutoPrediction: onByDefault,
});
export type UpdatePreferences = z.infer<typeof updatePreferencesSchema>;

export const DEFAULT_UPDATE_PREFERENCES: Readonly<UpdatePreferences> = updatePreferencesSchema.parse({});

export const updatePreferencesPath = (home: string): string => resolve(home, 'data/update-preferences.json');

/** Throws for an unusable file: the defaults would update things that the owner may have switched off. */
export const readUpdatePreferences = (file: string): Promise<UpdatePreferences> =>
  readJson(file, updatePreferencesSchema, { ...DEFAULT_UPDATE_PREFERENCES });

/** Replaces all switches: one that is left out is on. */
export function saveUpdatePreferences(input: Partial<UpdatePreferences>, file: string): Promise<UpdatePreferences> {
  return exclusively(file, undefined, async () => {
    const preferences = updatePreferencesSchema.parse(input);
    await writeJson(file, preferences, { mode: 0o600 });
    return preferences;
  });
}
