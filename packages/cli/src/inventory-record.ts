// What one computer tells another of its projects. It is checked like anything from outside.
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { PROJECT_KEY } from '@corvask/guardian-runtime/project-identity.ts';
import * as z from 'zod';
import { LauncherError } from './launcher-error.ts';
import { sanitizeEndpoints } from './runtime-status.ts';

export const MACHINE_INVENTORY_SCHEMA_VERSION = 1;

// oxlint-disable-next-line no-control-regex
const printable = /^[^\u0000-\u001f\u007f]+$/;
const safeText = (longest: number) => z.string().regex(printable).max(longest);
const projectKey = z.string().regex(PROJECT_KEY);

const runtimeSchema = z.object({
  class: safeText(64),
  state: safeText(64),
  ownerSurface: safeText(64).nullable(),
  uptimeSeconds: z.number().nullable(),
  /** Another address would send the owner's orders elsewhere. */
  webEndpoint: safeText(256)
    .refine((web) => sanitizeEndpoints({ web }).web !== undefined)
    .nullable(),
  components: z.record(safeText(64), safeText(64)),
});
const projectSchema = z.object({
  key: projectKey,
  id: safeText(128),
  displayName: safeText(80),
  home: safeText(4096),
  port: z.number(),
  portAutomatic: z.boolean(),
  product: z.enum(['trader', 'nano']),
  isDefault: z.boolean(),
  available: z.boolean(),
  runtime: runtimeSchema,
});
const machineSchema = z.object({
  key: projectKey,
  displayName: safeText(80),
  registered: z.boolean(),
  connection: z.enum(['local', 'checking', 'online', 'offline', 'unauthorized', 'incompatible']),
  sshTarget: safeText(255).nullable(),
  platform: safeText(32).nullable(),
  arch: safeText(32).nullable(),
  hostname: safeText(255).nullable(),
  cliVersion: safeText(128).nullable(),
  defaultProject: projectKey.nullable(),
  projects: z.array(projectSchema),
  capabilities: z.object({
    inspect: z.boolean(),
    lifecycle: z.boolean(),
    openTunnel: z.boolean(),
    transferReceive: z.boolean(),
    credentialReseal: z.boolean(),
  }),
  issue: z.object({ code: safeText(64), message: safeText(512) }).nullable(),
});

export type RuntimeSummary = z.output<typeof runtimeSchema>;
export type ProjectInventory = z.output<typeof projectSchema>;
export type MachineInventory = z.output<typeof machineSchema>;
export interface MachineInspectEnvelope {
  schemaVersion: typeof MACHINE_INVENTORY_SCHEMA_VERSION;
  generatedAt: string;
  machine: MachineInventory;
}
export interface FleetInventory {
  schemaVersion: typeof MACHINE_INVENTORY_SCHEMA_VERSION;
  generatedAt: string;
  /** This computer comes first. */
  machines: MachineInventory[];
}

const inventoryError = (message: string) => new LauncherError('EINCOMPATIBLEINVENTORY', message);

export function parseMachineInspectEnvelope(text: string): MachineInspectEnvelope {
  const value = jsonValue(text);
  if (value === undefined) throw inventoryError('Remote Brivora returned invalid inventory JSON.');
  if (!isRecord(value) || value['schemaVersion'] !== MACHINE_INVENTORY_SCHEMA_VERSION) {
    throw inventoryError('Remote Brivora uses an incompatible Machine inventory schema.');
  }
  const { generatedAt } = value;
  const machine = machineSchema.safeParse(value['machine']).data;
  if (typeof generatedAt !== 'string' || Number.isNaN(Date.parse(generatedAt)) || machine === undefined) {
    throw inventoryError('Remote Brivora returned an invalid Machine inventory.');
  }
  return { schemaVersion: MACHINE_INVENTORY_SCHEMA_VERSION, generatedAt, machine };
}
