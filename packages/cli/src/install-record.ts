// The record that an installer leaves in each release, read by the launcher and by the runtime.
import * as z from 'zod';
import { OFFICIAL_INSTALLER_URL } from '@corvask/base/download-host.ts';
import { isCliTarget } from './release-targets.ts';

export const httpUrl = z.string().refine((text) => /^https?:$/.test(URL.parse(text)?.protocol ?? ''));
const commonFields = {
  repository: z.literal('Corvask/Brivora'),
  cliVersion: z.string().min(1),
  selector: z.object({
    kind: z.enum(['branch', 'version']),
    value: z.string().regex(/^(?!.*\.\.)[A-Za-z0-9._/-]{1,128}$/),
  }),
  installerUrl: httpUrl,
};
const updateChannel = z.enum(['stable', 'beta', 'pinned', 'development', 'custom']);
const installSourceSchema = z.discriminatedUnion('schemaVersion', [
  z.object({ schemaVersion: z.literal(1), ...commonFields }),
  z.object({ schemaVersion: z.literal(2), ...commonFields, updateChannel }),
  z.object({
    schemaVersion: z.literal(3),
    ...commonFields,
    updateChannel,
    method: z.enum(['direct', 'brew', 'aur', 'npm', 'bun']),
    artifact: z
      .object({ platform: z.string(), arch: z.string(), sha256: z.string().regex(/^[0-9a-f]{64}$/) })
      .refine(({ platform, arch }) => isCliTarget(platform, arch)),
    installedAt: z.string().refine((text) => text.trim() !== '' && !Number.isNaN(Date.parse(text))),
  }),
]);
export type InstallSource = z.output<typeof installSourceSchema>;
type InstallChannel = z.output<typeof updateChannel>;

export const parseInstallSource = (value: unknown): InstallSource | null => installSourceSchema.safeParse(value).data ?? null;

export function requireInstallSource(value: unknown): InstallSource {
  const source = parseInstallSource(value);
  if (source === null) throw new Error('Brivora install-source metadata is invalid');
  return source;
}

/** The oldest records do not name their channel. */
export function inferLegacyUpdateChannel({ selector, installerUrl }: Pick<InstallSource, 'selector' | 'installerUrl'>): InstallChannel {
  if (selector.kind === 'version') return 'pinned';
  if (selector.value !== 'master') return 'development';
  return installerUrl === OFFICIAL_INSTALLER_URL ? 'stable' : 'custom';
}

export const installSourceUpdateChannel = (source: InstallSource): InstallChannel =>
  source.schemaVersion === 1 ? inferLegacyUpdateChannel(source) : source.updateChannel;
