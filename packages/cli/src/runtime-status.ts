// How a home's system is, from whatever its supervisor, or another machine, has said: each field is checked, bounded and cleaned.
import { resolve } from 'node:path';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { redact } from '@corvask/base/redact.ts';
import { loopbackWebAddress } from '@corvask/guardian-runtime/web-address.ts';
import { PROJECT_KEY, type NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { NATIVE_RELEASE } from './launch-context.ts';

export const GUARDIAN_CONTROL_API_VERSION = 1;
/**
 * 3650 days of 86,400 seconds; `sanitizeUptime` caps longer times to this.
 */
export const MAX_UPTIME_SECONDS = 315_360_000;

/**
 * `classifyControlStatus` never gives the last two; they can come from a caller of
 * `emptyRuntimeStatus` or from another machine's answer. `parseRemoteStatus` checks against this
 * list, so a class added here is also accepted from there.
 */
export const RUNTIME_CLASSES = ['running', 'starting', 'stopping', 'unhealthy', 'incompatible', 'owned_elsewhere', 'absent'] as const;
export type RuntimeClass = (typeof RUNTIME_CLASSES)[number];

/**
 * Both component readers walk this list, so it fixes which names are kept and in which order.
 */
const componentNames = ['nerith', 'uta', 'connector'] as const;
type ComponentName = (typeof componentNames)[number];

export interface RuntimeOwner {
  surface: string;
  pid: number;
  instanceId?: string;
  /**
   * Cleaned text, not a checked date: `sanitizeUptime` has to cope with one that does not parse.
   */
  startedAt: string | null;
  launchRoot?: string | undefined;
  mode?: 'foreground' | 'detached' | undefined;
  /** What is to be said of a home that another computer has open, or had. */
  elsewhere?: string | undefined;
}
export interface PendingActivation {
  productVersion: string;
  restartRequired: boolean;
  reason?: string | undefined;
}
interface ComponentDetail {
  state: string;
  pid: number | undefined;
  required: boolean | undefined;
  detail: string | undefined;
}
export interface RuntimeStatus {
  protocol: 1;
  control: { apiVersion: number; minClientApiVersion: number; capabilities: string[] };
  class: RuntimeClass;
  productVersion: string;
  runtimeVersion: string;
  state: string;
  home: string;
  nerithProject?: NerithProjectIdentity | undefined;
  owner: RuntimeOwner | null;
  endpoints: { web?: string | undefined };
  provider: { kind: string; root?: string | undefined; contentIdentity?: string | undefined };
  pendingActivation: PendingActivation | null;
  /**
   * Null when neither a reported number nor the owner's start gives a time.
   */
  uptimeSeconds: number | null;
  components: Partial<Record<ComponentName, string>>;
  componentDetail: Partial<Record<ComponentName, ComponentDetail>>;
  capabilities: string[];
  detail?: string | undefined;
}

/**
 * Takes a value whole or not at all; nothing is trimmed or repaired. Patterns must be anchored at
 * both ends, or a matching part would let the rest through, and must not have the `g` flag, with
 * which `test` remembers its position between calls.
 */
const textMatching =
  (pattern: RegExp) =>
  (value: unknown): string | undefined =>
    typeof value === 'string' && pattern.test(value) ? value : undefined;

const nameOf = textMatching(/^[a-z][a-z0-9.-]{0,63}$/);
export const sanitizeVersion = textMatching(/^[A-Za-z0-9][A-Za-z0-9.+_-]{0,127}$/);
const tokenOf = textMatching(/^[A-Za-z0-9._-]{1,128}$/);
// oxlint-disable-next-line no-control-regex
export const safePath = textMatching(/^[^\u0000-\u001f\u007f-\u009f]{1,4096}$/);
export const projectIdOf = textMatching(/^nerith-project-[a-z0-9_-]{8,96}$/);
/**
 * Zero, fractions and numbers beyond the safe integer range all give undefined, so callers can
 * choose a default with `??`.
 */
export const positiveInteger = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : undefined;

/** Free text from elsewhere: no control characters, nothing that looks like a key, and at most 500 characters. */
export function sanitizeDetail(value: unknown): string | undefined {
  // The first cut bounds the work of the replacement and of `redact` on a huge text.
  if (typeof value !== 'string') return undefined;
  // oxlint-disable-next-line no-control-regex
  const plain = value.slice(0, 100_000).replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f]/g, ' ');
  // Redacting comes before the cut to 500, since half a key at the edge might no longer be
  // recognized. Text that is blank after trimming becomes undefined.
  return redact(plain).trim().slice(0, 500) || undefined;
}

/**
 * Names that do not fit are dropped one by one without losing the others: `['b', 'a', 'b', 7]`
 * gives `['a', 'b']`.
 */
export const sanitizeCapabilities = (value: unknown): string[] =>
  Array.isArray(value) ? [...new Set(value.flatMap((name) => nameOf(name) ?? []))].toSorted() : [];

/**
 * An owner without an integer `pid` is no owner. Every other field has a fallback, so one bad
 * field does not hide who holds the home.
 */
export function sanitizeControlOwner(value: unknown): RuntimeOwner | null {
  const { surface, pid, instanceId, startedAt, launchRoot, mode } = membersOf(value);
  if (typeof pid !== 'number' || !Number.isInteger(pid)) return null;
  return {
    surface: nameOf(surface) ?? 'unknown',
    pid,
    instanceId: tokenOf(instanceId) ?? 'unknown',
    startedAt: sanitizeDetail(startedAt) ?? null,
    launchRoot: safePath(launchRoot),
    mode: mode === 'foreground' || mode === 'detached' ? mode : undefined,
  };
}

/**
 * A missing or malformed version counts as 1, so a supervisor that says nothing of its control API
 * passes as version 1.
 */
export function sanitizeControlCompatibility(value: unknown): RuntimeStatus['control'] {
  const { apiVersion, minClientApiVersion, capabilities } = membersOf(value);
  return {
    apiVersion: positiveInteger(apiVersion) ?? 1,
    minClientApiVersion: positiveInteger(minClientApiVersion) ?? 1,
    capabilities: sanitizeCapabilities(capabilities),
  };
}

/** Undefined for the identity of another home. */
function sanitizeNerithProject(value: unknown, home: string): NerithProjectIdentity | undefined {
  // The home is compared as text, so the caller must pass it already resolved.
  const { id, key, displayName, home: itsHome, appRoot } = membersOf(value);
  const projectId = projectIdOf(id);
  const projectKey = textMatching(PROJECT_KEY)(key);
  // A name of more than 80 characters is refused, not shortened.
  const name = typeof displayName === 'string' && displayName.length <= 80 ? sanitizeDetail(displayName) : undefined;
  // The identity holds together or not at all; only `appRoot` may be missing, and is then null.
  if (safePath(itsHome) !== home || projectId === undefined || projectKey === undefined || name === undefined) return undefined;
  return { id: projectId, key: projectKey, displayName: name, home, appRoot: safePath(appRoot) ?? null };
}

/**
 * A refused address leaves `web` undefined, which `remoteRuntimePort` reads as no port.
 */
export const sanitizeEndpoints = (value: unknown): RuntimeStatus['endpoints'] => ({ web: loopbackWebAddress(membersOf(value)['web']) });

const providerKinds = new Set(['source', 'bundle', 'docker', 'remote', 'unknown', NATIVE_RELEASE, DESKTOP_LAUNCHER]);

/**
 * The owner must have gone through `sanitizeControlOwner` first, as its `launchRoot` is used here
 * unchecked. With an unlisted kind, no root and an owner launched from `/src`, the result is kind
 * `source` with root `/src`; without a launch root the kind is `unknown`.
 */
export function sanitizeProvider(value: unknown, owner: RuntimeOwner | null): RuntimeStatus['provider'] {
  const { kind, root, contentIdentity } = membersOf(value);
  return {
    kind: typeof kind === 'string' && providerKinds.has(kind) ? kind : owner?.launchRoot === undefined ? 'unknown' : 'source',
    root: safePath(root) ?? owner?.launchRoot,
    contentIdentity: tokenOf(contentIdentity),
  };
}

/**
 * Without a valid version nothing is pending, whatever else is said. Only a real `true` asks for a
 * restart; the text `"true"` does not.
 */
export function sanitizePendingActivation(value: unknown): PendingActivation | null {
  const { productVersion, restartRequired, reason } = membersOf(value);
  const version = sanitizeVersion(productVersion);
  return version === undefined
    ? null
    : { productVersion: version, restartRequired: restartRequired === true, reason: sanitizeDetail(reason) };
}

/**
 * A finite reported number wins over the owner's start. Otherwise a start 90.5 seconds before
 * `now` gives 90, one in the future gives 0, and one that does not parse gives NaN and so null.
 */
function sanitizeUptime(value: unknown, owner: RuntimeOwner | null, now: number): number | null {
  const since = Date.parse(owner?.startedAt ?? '');
  const seconds = typeof value === 'number' && Number.isFinite(value) ? value : (now - since) / 1000;
  return Number.isNaN(seconds) ? null : Math.min(MAX_UPTIME_SECONDS, Math.max(0, Math.floor(seconds)));
}

/**
 * `{ nerith: 'ready', uta: 'Bad State', other: 'ready' }` gives only `nerith`: the second state is
 * no valid name, and the third component is not in the list.
 */
function sanitizeComponents(value: unknown): RuntimeStatus['components'] {
  const states = membersOf(value);
  return Object.fromEntries(
    componentNames.flatMap((name) => {
      const state = nameOf(states[name]);
      return state === undefined ? [] : [[name, state]];
    }),
  );
}

/**
 * Expects `components` already cleaned, because its state stands in where the detail has none. A
 * component with a state in neither place is left out.
 */
function sanitizeComponentDetail(value: unknown, components: RuntimeStatus['components']): RuntimeStatus['componentDetail'] {
  const details = membersOf(value);
  return Object.fromEntries(
    componentNames.flatMap((name) => {
      const { state, pid, required, detail } = membersOf(details[name]);
      const shown = sanitizeDetail(state) ?? components[name];
      if (shown === undefined) return [];
      const isRequired = typeof required === 'boolean' ? required : undefined;
      return [[name, { state: shown, pid: positiveInteger(pid), required: isRequired, detail: sanitizeDetail(detail) }]];
    }),
  );
}

/** A home of which no more is known than this. */
export function emptyRuntimeStatus(
  home: string,
  runtimeClass: RuntimeClass,
  state: string,
  detail?: string,
  nerithProject?: NerithProjectIdentity,
): RuntimeStatus {
  // The home is made absolute and the detail cleaned here, so callers may pass both as they have
  // them.
  return {
    protocol: 1,
    control: { apiVersion: 1, minClientApiVersion: 1, capabilities: [] },
    class: runtimeClass,
    productVersion: 'unknown',
    runtimeVersion: 'unknown',
    state,
    home: resolve(home),
    nerithProject,
    owner: null,
    endpoints: {},
    provider: { kind: 'unknown' },
    pendingActivation: null,
    uptimeSeconds: null,
    components: {},
    componentDetail: {},
    capabilities: [],
    detail: sanitizeDetail(detail),
  };
}

/** What a supervisor has answered, made into a status of this home. */
export function classifyControlStatus(home: string, result: unknown, fallback: NerithProjectIdentity, now = Date.now()): RuntimeStatus {
  const canonical = resolve(home);
  if (!isRecord(result)) {
    return emptyRuntimeStatus(canonical, 'unhealthy', 'unknown', 'Guardian returned an invalid runtime.status result', fallback);
  }
  // These are read before the versions are compared, so that an incompatible supervisor can still
  // be named with its owner, state and capabilities.
  const owner = sanitizeControlOwner(result['owner']);
  const state = nameOf(result['state']) ?? 'unknown';
  const control = sanitizeControlCompatibility(result['control']);
  const capabilities = sanitizeCapabilities(result['capabilities']);
  const { apiVersion, minClientApiVersion } = control;
  // The supervisor's range must include this launcher's version 1: 1-3 passes, 2-3 does not.
  if (minClientApiVersion > GUARDIAN_CONTROL_API_VERSION || apiVersion < GUARDIAN_CONTROL_API_VERSION) {
    const range = `${minClientApiVersion}-${apiVersion}`;
    const detail = `Guardian control API ${range} is incompatible with CLI API ${GUARDIAN_CONTROL_API_VERSION}`;
    // The order matters: what was read must follow the spread, or the empty defaults would replace
    // it.
    return { ...emptyRuntimeStatus(canonical, 'incompatible', state, detail, fallback), owner, control, capabilities };
  }
  const components = sanitizeComponents(result['components']);
  // Also narrows `state` to these two words, which lets it serve as the class below.
  const isChanging = state === 'starting' || state === 'stopping';
  // Each version fills in for the other, so `unknown` appears only when both are missing or
  // malformed.
  const [product, runtime] = [sanitizeVersion(result['productVersion']), sanitizeVersion(result['runtimeVersion'])];
  const productVersion = product ?? runtime ?? 'unknown';
  // The class is worked out here and not taken from the answer: a supervisor in state `running`
  // whose `nerith` is still `starting` counts as `unhealthy`. A project identity that is refused
  // gives way to `fallback`.
  return {
    protocol: 1,
    control,
    class: isChanging ? state : state === 'running' && components.nerith === 'ready' ? 'running' : 'unhealthy',
    productVersion,
    runtimeVersion: runtime ?? productVersion,
    state,
    home: canonical,
    nerithProject: sanitizeNerithProject(result['nerithProject'], canonical) ?? fallback,
    owner,
    endpoints: sanitizeEndpoints(result['endpoints']),
    provider: sanitizeProvider(result['provider'], owner),
    pendingActivation: sanitizePendingActivation(result['pendingActivation']),
    uptimeSeconds: sanitizeUptime(result['uptimeSeconds'], owner, now),
    components,
    componentDetail: sanitizeComponentDetail(result['componentDetail'], components),
    capabilities,
    detail: sanitizeDetail(result['detail']),
  };
}
