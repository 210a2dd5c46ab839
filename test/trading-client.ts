import { createUTAClient } from '@corvask/uta-protocol/uta-client.ts';
import { UTAManagerSDK } from '#src/services/uta-client/uta-manager-sdk.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';

/** The runtime's client of a trading service that must not be restarted. */
export const tradingClient = (uta: ServerAddress): UTAManagerSDK =>
  new UTAManagerSDK({
    client: createUTAClient(uta),
    unavailableReason: async () => undefined,
    readonlyMutationReason: async () => undefined,
    readAccounts: async () => [],
    restartService: () => Promise.reject(new Error('The trading service was to be restarted')),
  });
