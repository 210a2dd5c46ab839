/*
 * Serves the routes by which the web interface lists, adds, edits, deletes and tries out trading
 * accounts. A change goes into the stored list first, and the trading service is told to reconnect
 * or drop the account afterwards. Adding and listing start accounts in the background, while a
 * deletion waits for the service. Two sets shared by the routes carry state from one request to
 * the next: throwaway accounts that were just made, and the ids that are already known. Masked
 * keys in a form are exchanged for the stored ones before it is validated or tried.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorMessage, errorText, ifPossible } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { callServer } from '@corvask/base/loopback-client.ts';
import { exchangeProblem } from '@corvask/uta-protocol/exchange-names.ts';
import {
  BUILTIN_BROKER_PRESETS,
  brokerageAccountKey,
  deriveUtaId,
  getBrokerPreset,
  mintInstanceId,
  type BrokerPreset,
} from '@corvask/uta-protocol/presets.ts';
import { Hono } from 'hono';
import { ZodError } from 'zod';
import {
  accountListsSetAside,
  readUTAsConfig,
  utaConfigSchema,
  wipeUTATradingData,
  writeUTAsConfig,
  type UTAConfig,
} from '../../core/accounts.ts';
import { errorHandler, HttpError, readJson } from '../../core/http-error.ts';
import type { PluginContext } from '../plugin-context.ts';
import { isMasked, maskSecrets, unmaskSecrets } from '../../core/secret-fields.ts';
import type { BrokerPackOptions } from '../../services/broker-packs/pack-options.ts';
import { describeTradingMode } from '../../services/trading-mode.ts';
import { createBrokerPackRoutes } from './broker-packs.ts';

type TradingConfigContext = Pick<PluginContext, 'uta' | 'tradingModePolicy' | 'tradingAccountAdded' | 'restartUTA'> & {
  config: Pick<PluginContext['config'], 'trading'>;
  utaManager: Pick<PluginContext['utaManager'], 'reconnectUTA' | 'removeUTA'>;
};

/** A broker may take its time to connect and to list what an account holds. */
const TEST_TIMEOUT_MS = 60_000;

/** The owner's trading accounts. No key leaves here in the clear; a masked one that comes back means the stored one. */
export function createTradingConfigRoutes(context: TradingConfigContext, packs: Pick<BrokerPackOptions, 'home' | 'env' | 'appHome'>): Hono {
  const { home } = packs;
  const { uta, utaManager, tradingModePolicy, tradingAccountAdded } = context;
  // An unsuccessful reconnection is logged and not thrown: the account is stored by then, and the
  // stored list does not depend on whether the broker answers.
  const reconnect = async (id: string): Promise<void> => {
    const { success, error } = await utaManager.reconnectUTA(id);
    if (!success) console.warn(`[trading-config] ${id} is not in service:`, error);
  };
  /** Throwaway accounts that were only just made. When the trading service has to start for one, it deletes it together with the old ones. */
  const newThrowaways = new Set<string>();
  // The first account needs a restart of the whole service; a later one is connected on its own.
  // After that, a new throwaway is looked up in the list again and put back if the start has
  // deleted it.
  const startAccount = async (account: UTAConfig, isFirst: boolean): Promise<void> => {
    if (isFirst) await context.restartUTA();
    else await reconnect(account.id);
    if (!newThrowaways.has(account.id)) return;
    let isRemoved = false;
    // Looking and putting back happen in one callback, on the list as it is then. The delete gives
    // true just once, and the DELETE route takes the id out of the set beforehand, so an account
    // that was deleted on purpose during the start does not come back.
    await writeUTAsConfig((accounts) => {
      isRemoved = newThrowaways.delete(account.id) && accounts.every(({ id }) => id !== account.id);
      return isRemoved ? [...accounts, account] : undefined;
    }, home);
    // The service has started without this account, so the restored entry needs a connection of
    // its own.
    if (isRemoved) await reconnect(account.id);
  };
  // Does not wait for the start: the caller can answer at once, and a failure ends up in the log.
  const startAccountInBackground = (account: UTAConfig): void => {
    const isFirst = tradingAccountAdded();
    void startAccount(account, isFirst).catch((error: unknown) => console.warn('[trading-config]', errorMessage(error)));
  };
  /** All accounts that the list has had. A new one was not added here: it came back with its key or a restored file, and must be started. */
  let knownAccountIds: Set<string> | undefined;

  return new Hono()
    .onError((error, c) => {
      // Schema errors become a 400 with their issues and an HttpError keeps its status; anything
      // else turns into a 500 with the text of the error.
      const known = error instanceof ZodError ? new HttpError(400, 'Validation failed', { details: error.issues }) : error;
      return errorHandler('web')(known instanceof HttpError ? known : new HttpError(500, errorText(error)), c);
    })
    .get('/broker-presets', (c) => c.json({ presets: BUILTIN_BROKER_PRESETS }))
    .route('/broker-packs', createBrokerPackRoutes({ config: context.config, restartUTA: context.restartUTA, packs }))
    .get('/', async (c) => {
      const accounts = await readUTAsConfig(home);
      // On the first request the set is still undefined, the comparison with false fails, and
      // nothing is started. Later, with a known and a list of a and b, an enabled b is started.
      const returnedAccounts = accounts.filter(({ id, enabled }) => enabled && knownAccountIds?.has(id) === false);
      knownAccountIds = new Set([...(knownAccountIds ?? []), ...accounts.map(({ id }) => id)]);
      for (const account of returnedAccounts) startAccountInBackground(account);
      return c.json({ utas: accounts.map(maskSecrets), setAside: await accountListsSetAside(home) });
    })
    .post('/uta', async (c) => {
      const account = newAccount(await readJson(c));
      // Done before the write, so that a list request in the meantime does not take the account
      // for a returned one and start it a second time.
      knownAccountIds?.add(account.id);
      await writeUTAsConfig((accounts) => {
        // Checked inside the callback, against the same list that the account is appended to.
        refuseDuplicate(account, accounts);
        return [...accounts, account];
      }, home);
      // Must precede the start, which looks in this set to decide whether the account may have to
      // be put back.
      if (account.ephemeral) newThrowaways.add(account.id);
      startAccountInBackground(account);
      return c.json(maskSecrets(account), 201);
    })
    .put('/uta/:id', async (c) => {
      const id = c.req.param('id');
      const body: unknown = await readJson(c);
      if (!isRecord(body) || body['id'] !== id) throw new HttpError(400, 'Body id must match URL id');
      const { before, after } = await editAccount(id, body, home);
      // Switching off waits until the service has dropped the account. An account that stays
      // enabled is reconnected after any edit, and one that stays disabled needs neither.
      if (before.enabled && !after.enabled) await utaManager.removeUTA(id);
      else if (after.enabled) void reconnect(id);
      return c.json(maskSecrets(after));
    })
    .delete('/uta/:id', async (c) => {
      const id = c.req.param('id');
      // Noted during the write, because afterwards the entry is gone from the list.
      let ephemeral = false;
      // Comes before the write, or a start still under way could put the account back.
      newThrowaways.delete(id);
      await writeUTAsConfig((accounts) => {
        const account = accounts.find((candidate) => candidate.id === id);
        if (account === undefined) throw new HttpError(404, `Account "${id}" not found`);
        ephemeral = account.ephemeral === true;
        return accounts.filter((candidate) => candidate !== account);
      }, home);
      await utaManager.removeUTA(id);
      if (ephemeral) await wipeUTATradingData(id, home); // the service has closed the account by now
      return c.json({ success: true, ephemeral });
    })
    .post('/test-connection', async (c) => {
      const refuse = (error: string) => c.json({ success: false, error }, 503);
      const { mode } = await tradingModePolicy();
      if (mode === 'lite') return refuse(describeTradingMode(mode));
      const form: unknown = await readJson(c);
      // An id that matches a stored account lets the form be tried with masked keys; any other
      // form goes to the service as it came.
      const stored = isRecord(form) ? (await readUTAsConfig(home)).find(({ id }) => id === form['id']) : undefined;
      // Without its id: a gateway would take the trial for a second connection of the running account.
      const json = isRecord(form) && stored ? withStoredKeys({ ...form, id: undefined }, stored) : form;
      try {
        const signal = AbortSignal.timeout(TEST_TIMEOUT_MS);
        const { status, body } = await callServer(uta, '/api/trading/test-connection', { method: 'POST', json, signal });
        if (!isRecord(body)) throw new Error('The trading service gave an answer that is not JSON');
        // An answer of the service passes with its own status, also when the trial failed there.
        // The 503 of this route covers the cases without a usable answer, such as a timeout.
        return Response.json(body, { status });
      } catch (error) {
        return refuse(errorMessage(error));
      }
    });
}

/**
 * Builds an account from the form field by field. The id is derived from the preset and its
 * config, so an id in the form has no effect, and neither have unknown fields.
 */
function newAccount(body: unknown): UTAConfig {
  const form = unmaskSecrets(body, undefined); // a new account has no stored keys
  // A body that is not an object counts as an empty form and ends in the 400 for the missing
  // presetId.
  const { presetId, label, enabled, guards, readOnly, asVendor, ephemeral, ...fields } = isRecord(form) ? form : {};
  if (typeof presetId !== 'string' || presetId === '') throw new HttpError(400, 'presetId is required');
  const preset = findPreset(presetId);
  if (preset === undefined) throw new HttpError(400, `Unknown broker preset: ${presetId}`);
  const presetConfig = isRecord(fields['presetConfig']) ? { ...fields['presetConfig'] } : {};
  const problem = exchangeProblem(String(presetConfig['exchange']));
  if (problem !== undefined) throw new HttpError(400, problem);
  // Has to happen before the id is derived from this config. An instance id that the form already
  // brings is kept.
  if (preset.engine === 'mock') presetConfig['_instanceId'] ??= mintInstanceId();
  const id = deriveUtaId(preset, presetConfig);
  // Missing switches get fixed defaults: enabled and asVendor are on unless they are false,
  // readOnly and ephemeral are off unless they are true.
  return utaConfigSchema.parse({
    id,
    label: typeof label === 'string' && label !== '' ? label : id,
    presetId,
    enabled: enabled !== false,
    guards: Array.isArray(guards) ? guards : [],
    presetConfig,
    readOnly: readOnly === true,
    asVendor: asVendor !== false,
    ...(ephemeral === true && { ephemeral }),
  });
}

const findPreset = (id: string): BrokerPreset | undefined => ifPossible(() => getBrokerPreset(id));

/**
 * With an unknown preset no brokerage key can be made, so the id stands in and the account can
 * still be compared with others.
 */
function brokerageAccountOf({ id, presetId, presetConfig }: UTAConfig): string {
  const preset = findPreset(presetId);
  return preset === undefined ? id : brokerageAccountKey(preset, presetConfig);
}

/** Two accounts of one brokerage account would trade against each other, and count its money twice. */
function refuseDuplicate(account: UTAConfig, others: UTAConfig[]): void {
  const key = brokerageAccountOf(account);
  // An equal id is refused too, whatever the keys are, since the routes find an account by its id.
  const existing = others.find((other) => other.id === account.id || brokerageAccountOf(other) === key);
  if (existing === undefined) return;
  const { id, label = id, presetId } = existing;
  throw new HttpError(409, 'A UTA already exists for this broker identity', { existing: { id, label, presetId } });
}

/**
 * Replaces one account in the stored list and gives back both versions, so that the route can see
 * whether it was switched on or off. The callback hands them out through edit, which stays
 * undefined when the id is not in the list.
 */
async function editAccount(id: string, body: Record<string, unknown>, home: string) {
  let edit: { before: UTAConfig; after: UTAConfig } | undefined;
  await writeUTAsConfig((accounts) => {
    const before = accounts.find((account) => account.id === id);
    if (before === undefined) return undefined;
    const after = utaConfigSchema.parse(withStoredKeys(body, before));
    // Deleting a throwaway wipes its trading data, so this flag may be taken away but not added
    // later.
    if (after.ephemeral && !before.ephemeral) {
      throw new HttpError(400, 'An account cannot become a throwaway one: its trading history would be deleted.');
    }
    const others = accounts.filter((account) => account !== before);
    // Compared with the others just when the brokerage account changes: an edit of the label alone
    // cannot fail because of an entry that was there before.
    if (brokerageAccountOf(after) !== brokerageAccountOf(before)) refuseDuplicate(after, others);
    edit = { before, after };
    return accounts.map((account) => (account === before ? after : account));
  }, home);
  if (edit === undefined) throw new HttpError(422, `UTA "${id}" not found. Use POST /uta to create a new account.`);
  return edit;
}

/** Puts the stored keys in place of masked ones, unless they would go to a broker that they were not made for. */
function withStoredKeys(edited: Record<string, unknown>, stored: UTAConfig): unknown {
  const presetConfig = isRecord(edited['presetConfig']) ? edited['presetConfig'] : {};
  const sameBroker = edited['presetId'] === stored.presetId && isDeepStrictEqual(presetConfig['exchange'], stored.presetConfig['exchange']);
  // Another preset or exchange is accepted if no key in the config is masked, which means that
  // they were typed in anew. One masked value beside a changed exchange leads to the 400.
  if (sameBroker || !Object.values(presetConfig).some(isMasked)) return unmaskSecrets(edited, stored);
  throw new HttpError(400, 'The stored keys belong to another broker. Enter the keys for this one.');
}
