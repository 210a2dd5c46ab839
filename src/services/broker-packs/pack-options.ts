// What an installation is made of. Everything has this process's own value by default; tests bring theirs.
import { DOWNLOAD_HOST } from '@corvask/base/download-host.ts';
import { userDataHome } from '#src/core/paths.ts';
import { getCurrentVersion } from '#src/core/version.ts';

export interface BrokerPackOptions {
  /** The data home that holds the packs. */
  home?: string;
  env?: NodeJS.ProcessEnv;
  /** The application version that packs must be made for. */
  version?: string;
  /** Where the packs of the shipped catalogue lie. */
  downloadHost?: string;
}

export const withDefaults = (options: BrokerPackOptions): Required<BrokerPackOptions> => ({
  home: userDataHome,
  env: process.env,
  version: getCurrentVersion(),
  downloadHost: DOWNLOAD_HOST,
  ...options,
});
