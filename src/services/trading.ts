import { errorMessage } from '@corvask/base/error-code.ts';
import { createUTAClient } from '@corvask/uta-protocol/uta-client.ts';
import { readUTAsConfig } from '../core/accounts.ts';
import { readTradingSection } from '../core/config.ts';
import { notReadableText, ownerNoticeLog } from '../core/stored-file.ts';
import type { ConfigSections } from '../core/config-sections.ts';
import { followTradingMode, liteUnavailableReason, readonlyMutationReason, resolveTradingModePolicy } from './trading-mode.ts';
import { socketFromEnv, type ServerAddress } from '@corvask/base/server-address.ts';
import { UTAManagerSDK } from './uta-client/uta-manager-sdk.ts';
import { probeUTA, resolveUTAUrl, triggerUTARestart, waitForUTAReady, type UTARestartResult } from './uta-supervision.ts';

interface TradingOptions {
  home: string;
  projectId: string;
  env: NodeJS.ProcessEnv;
  /** The live configuration. */
  config: ConfigSections;
}

/** The runtime's way to the trading accounts. Nothing waits for the service behind it: it is asked at each use. */
export async function startTrading({ home, projectId, env, config }: TradingOptions) {
  const accounts = await readUTAsConfig(home).catch((error: unknown) => {
    const { code, path = '' } = error as NodeJS.ErrnoException;
    const reason = code === 'EACCES' ? notReadableText(path, error) : `${errorMessage(error)}.`;
    ownerNoticeLog(home).tellOwner(
      'uta.accounts_unreadable',
      `${reason} Until then your accounts are out of reach, and no order goes out.`,
    );
    return [];
  });
  const initialTradingMode = resolveTradingModePolicy(config, { env, accounts });
  const { currentTradingModePolicy: tradingModePolicy, accountAdded: tradingAccountAdded } = followTradingMode(
    initialTradingMode,
    async () => (await readTradingSection(home, config.trading)).mode,
  );
  const uta = { baseUrl: resolveUTAUrl(env), project: projectId, socket: socketFromEnv(env, 'BRIVORA_UTA_SOCKET') };
  const restartUTA = (): Promise<UTARestartResult> => triggerUTARestart({ home, env, address: uta });
  const utaManager = new UTAManagerSDK({
    client: createUTAClient(uta),
    unavailableReason: async () => liteUnavailableReason(await tradingModePolicy()),
    readonlyMutationReason: async () => readonlyMutationReason(await tradingModePolicy()),
    readAccounts: () => readUTAsConfig(home),
    restartService: restartUTA,
  });
  void reportUTA(initialTradingMode.mode === 'lite', uta);
  const utaRuns = async (): Promise<boolean> => (await probeUTA(uta)).phase === 'healthy';
  return { tradingModePolicy, tradingAccountAdded, uta, utaManager, restartUTA, utaRuns };
}

async function reportUTA(disabled: boolean, address: ServerAddress): Promise<void> {
  if (disabled) {
    console.warn('uta: disabled by trading mode lite — continuing without trading carrier');
    return;
  }
  const health = await waitForUTAReady(address, 750);
  if (health === undefined) console.warn(`uta: unavailable at ${address.baseUrl} — continuing in lite mode`);
  else console.log(`uta: ready (${health.utas} accounts, startedAt=${health.startedAt})`);
}
