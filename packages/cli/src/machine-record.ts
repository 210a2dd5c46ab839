// What the launcher's list of other computers holds. This computer is always there, as "local", and in no file.
import { isAbsolute, resolve } from 'node:path';
import { PROJECT_KEY } from '@corvask/guardian-runtime/project-identity.ts';
import { LauncherError } from './launcher-error.ts';
import { isSshDestination } from './ssh-arguments.ts';
import { valueChecks } from './value-checks.ts';

export const LOCAL_MACHINE = 'local';

/** Holds what newer releases add, too. */
export interface MachineRecord extends Record<string, unknown> {
  id?: string | undefined;
  displayName: string;
  sshTarget: string;
  sshPort?: number | undefined;
  identityFile?: string | undefined;
  /** A machine is in use unless this says no. */
  enabled?: boolean | undefined;
}
export interface MachineRegistry extends Record<string, unknown> {
  schemaVersion: 1;
  defaultMachine?: string;
  machines?: Record<string, MachineRecord>;
}

export const machineFault = (message: string, { code = 'EMACHINECONFIG', cause }: { code?: string; cause?: unknown } = {}) =>
  new LauncherError(code, message, { cause });

export const MACHINE_ID_PATTERN = /^[a-f0-9]{32}$/;
// oxlint-disable-next-line no-control-regex
const control = /[\u0000-\u001f\u007f]/;

const { requireObject, requirePort, requireFlag, ...checks } = valueChecks(machineFault);

export const requireText = (value: unknown, label: string): string => checks.requireText(value, label).trim();

function checkKey(key: string): string {
  if (PROJECT_KEY.test(key)) return key;
  throw machineFault('Machine key must begin with a lowercase letter and use only letters, numbers, "_", or "-".');
}

export const requireKey = (value: unknown): string => checkKey(requireText(value, 'machine key'));

/** Each gives the value as it is kept, and throws when the record may not hold it. */
export const machineChecks = {
  id(value: unknown, label: string): string {
    const id = requireText(value, label);
    if (MACHINE_ID_PATTERN.test(id)) return id;
    throw machineFault(`${label} must be 32 lowercase hexadecimal characters.`);
  },
  displayName(value: unknown, label: string): string {
    const name = requireText(value, label);
    if (name.length <= 80 && !control.test(name)) return name;
    throw machineFault(`${label} must contain 1-80 printable characters.`);
  },
  sshTarget(value: unknown): string {
    const target = requireText(value, 'sshTarget');
    if (isSshDestination(target)) return target;
    throw machineFault('sshTarget contains unsupported characters.');
  },
  sshPort: requirePort,
  identityFile(value: unknown, label: string): string {
    const path = requireText(value, label);
    if (isAbsolute(path)) return resolve(path);
    throw machineFault(`${label} must be an absolute local path.`);
  },
  enabled: requireFlag,
};

function parseStoredMachine(value: unknown, label: string): MachineRecord {
  const fields = requireObject(value, label);
  const others = Object.entries(fields).filter(([field]) => !Object.hasOwn(machineChecks, field));
  const storedValues = Object.entries(machineChecks)
    .filter(([field]) => fields[field] !== undefined || field === 'displayName' || field === 'sshTarget')
    .map(([field, rule]) => [field, rule(fields[field], `${label}.${field}`)] as const);
  return Object.fromEntries([...others, ...storedValues]) as MachineRecord;
}

export function parseMachineRegistry(value: unknown): MachineRegistry {
  const { schemaVersion, defaultMachine: givenDefault, machines: givenMachines, ...others } = requireObject(value, 'Machine registry');
  if (typeof schemaVersion === 'number' && schemaVersion > 1) {
    throw machineFault(`Machine registry schema ${schemaVersion} requires a newer Brivora.`, { code: 'ENEWERMACHINECONFIG' });
  }
  if (schemaVersion !== 1) throw machineFault('Machine registry schemaVersion must be 1.');
  const defaultMachine = givenDefault === undefined ? undefined : requireKey(givenDefault);
  const ids = new Set<string>();
  const machines =
    givenMachines === undefined
      ? undefined
      : Object.fromEntries(
          Object.entries(requireObject(givenMachines, 'machines')).map(([key, stored]) => {
            checkKey(key);
            if (key === LOCAL_MACHINE) throw machineFault('machines.local is reserved for this computer.');
            const machine = parseStoredMachine(stored, `machines.${key}`);
            if (machine.id !== undefined && ids.has(machine.id)) throw machineFault(`Machine id "${machine.id}" is duplicated.`);
            if (machine.id !== undefined) ids.add(machine.id);
            return [key, machine];
          }),
        );
  if (defaultMachine !== undefined && defaultMachine !== LOCAL_MACHINE && !Object.hasOwn(machines ?? {}, defaultMachine)) {
    throw machineFault(`defaultMachine "${defaultMachine}" is not present in machines.`);
  }
  return { ...others, schemaVersion: 1, ...(defaultMachine !== undefined && { defaultMachine }), ...(machines && { machines }) };
}
