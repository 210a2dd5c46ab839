import { resolve } from 'node:path';
import * as z from 'zod';
import { preferenceFile } from './preference-file.ts';

const onByDefault = z.boolean().default(true);
const updatePreferencesSchema = z.object({
  autoCheckApp: onByDefault,
  autoUpdateVerdane: onByDefault,
  autoUpdateAutoPrediction: onByDefault,
});
export type UpdatePreferences = z.infer<typeof updatePreferencesSchema>;

export const DEFAULT_UPDATE_PREFERENCES: Readonly<UpdatePreferences> = updatePreferencesSchema.parse({});

export const updatePreferencesPath = (home: string): string => resolve(home, 'data/update-preferences.json');

/** The owner may have switched updates off in a file that can't be used any more: then all are off until he chooses anew. */
const allOff: UpdatePreferences = { autoCheckApp: false, autoUpdateVerdane: false, autoUpdateAutoPrediction: false };

const preferencesIn = (file: string) =>
  preferenceFile(file, (content) => updatePreferencesSchema.parse(content), DEFAULT_UPDATE_PREFERENCES, allOff);

export const readUpdatePreferences = (file: string): Promise<UpdatePreferences> => preferencesIn(file).read();

/** Replaces all switches: one that is left out is on. */
export const saveUpdatePreferences = async (input: Partial<UpdatePreferences>, file: string): Promise<UpdatePreferences> => {
  const preferences = updatePreferencesSchema.parse(input);
  return preferencesIn(file).change(() => preferences);
};
