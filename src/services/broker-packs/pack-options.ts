import { DOWNLOAD_HOST } from '@corvask/base/download-host.ts';
import { getCurrentVersion } from '#src/core/version.ts';

export interface BrokerPackOptions {
  /** The data home that holds the packs. */
  home: string;
  env: NodeJS.ProcessEnv;
  /** Where the release's own files lie: a development run finds the engines' sources there. */
  appHome: string;
  /** The application version that packs must be made for. */
  version?: string;
  /** Where the packs of the shipped catalogue lie. */
  downloadHost?: string;
}

export const withDefaults = (options: BrokerPackOptions): Required<BrokerPackOptions> => ({
  version: getCurrentVersion(),
  downloadHost: DOWNLOAD_HOST,
  ...options,
});
