// How the owner wants to see the interface, on each of his devices.
import { resolve } from 'node:path';
import { exclusively, readJson, readJsonOrSetAside, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';

/** Whether dates and numbers can be written in this way. */
function isLocale(name: string): boolean {
  try {
    return Intl.getCanonicalLocales(name).length === 1;
  } catch {
    return false;
  }
}

const theme = z.enum(['system', 'light', 'dark']);
/** The language whose way of writing dates and numbers is used. Null for that of the device. */
const locale = z.string().max(64).refine(isLocale).nullable();
/** The first steps are done, or the owner does not want to be led through them. */
const guideLeft = z.boolean();

const schema = z.object({ theme: theme.default('system'), locale: locale.default(null), guideLeft: guideLeft.default(false) });
export type InterfacePreferences = z.infer<typeof schema>;

export const interfaceChangeSchema = z.object({ theme, locale, guideLeft }).partial();

export const interfacePreferencesPath = (home: string): string => resolve(home, 'data/interface-preferences.json');

const defaults = (): InterfacePreferences => schema.parse({});

/** A file that cannot be used reads as the defaults: it must not keep the owner from his interface. */
export const readInterfacePreferences = (file: string): Promise<InterfacePreferences> => readJson(file, schema, defaults()).catch(defaults);

/** What `change` leaves out stays. */
export const changeInterfacePreferences = (change: z.infer<typeof interfaceChangeSchema>, file: string): Promise<InterfacePreferences> =>
  exclusively(file, undefined, async () => {
    const current = await readJsonOrSetAside(file, schema, defaults(), (message) => console.warn(message));
    const next = schema.parse({ ...current, ...change });
    await writeJson(file, next, { mode: 0o600 });
    return next;
  });
