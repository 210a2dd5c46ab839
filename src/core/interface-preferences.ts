// How the owner wants to see the interface, on each of his devices.
import { resolve } from 'node:path';
import { ifPossible } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import { preferenceFile } from './preference-file.ts';

/** Whether dates and numbers can be written in this way. */
const isLocale = (name: string): boolean => ifPossible(() => Intl.getCanonicalLocales(name))?.length === 1;

const theme = z.enum(['system', 'light', 'dark']);
/** The language whose way of writing dates and numbers is used. Null for that of the device. */
const locale = z.string().max(64).refine(isLocale).nullable();
/** The first steps are done, or the owner does not want to be led through them. */
const guideLeft = z.boolean();

/** Hashes of commits that were never decided, which a restart has dropped, and whose end the owner has read. */
const seenCommits = z.array(z.string().max(64)).max(100);

const schema = z.object({
  theme: theme.default('system'),
  locale: locale.default(null),
  guideLeft: guideLeft.default(false),
  seenCommits: seenCommits.default([]),
});
export type InterfacePreferences = z.infer<typeof schema>;

export const interfaceChangeSchema = z.object({ theme, locale, guideLeft, seenCommits }).partial();

export const interfacePreferencesPath = (home: string): string => resolve(home, 'data/interface-preferences.json');

const preferencesIn = (file: string) => preferenceFile(file, (content) => schema.parse(content), schema.parse({}));

export const readInterfacePreferences = (file: string): Promise<InterfacePreferences> => preferencesIn(file).read();

/** What `change` leaves out stays. */
export const changeInterfacePreferences = (change: z.infer<typeof interfaceChangeSchema>, file: string): Promise<InterfacePreferences> =>
  preferencesIn(file).change((stored) => schema.parse({ ...stored, ...change }));
