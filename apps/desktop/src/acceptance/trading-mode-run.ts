/*
 * Switches trading from `lite` to `readonly` and back through the configuration API, polling the
 * status after each change until the service has followed. It starts only from a fresh state, as
 * the first change would prove nothing if the service were already running.
 */
import { runInPage, type PageTools, type PageWindow } from '../page-script.ts';

/** A change of the trading mode in the settings starts the trading service, and the way back ends it. */
export async function runRendererTradingModeSmoke(window: PageWindow): Promise<string> {
  const { initialMode, activeMode, finalMode } = await runInPage(window, changeTradingMode);
  return ` ${initialMode} -> ${activeMode} -> ${finalMode}`;
}

interface TradingStatus {
  mode: string;
  available: boolean;
  startedAt?: string;
}

async function changeTradingMode({ page, pause, requestJson, waitFor }: PageTools) {
  await waitFor('Electron preload bridge', () => page.brivora?.runtime, 30_000);
  const readStatus = () => requestJson<TradingStatus>('GET', '/api/trading/status');
  const initial = await readStatus();
  // A status of `readonly` with `available` true fails here, before any setting is changed.
  if (initial.mode !== 'lite' || initial.available) throw new Error(`expected fresh lite mode without UTA, got ${JSON.stringify(initial)}`);

  // What is left out of a section goes back to its default.
  const { trading } = await requestJson<{ trading: object }>('GET', '/api/config');
  const choose = (mode: string) => requestJson('PUT', '/api/config/trading', { ...trading, mode });
  await choose('readonly');
  // The mode alone isn't enough: the service must also be available and have a start time. The
  // last operand returns the status itself for the report.
  const isActive = async () => {
    const status = await readStatus();
    return status.mode === 'readonly' && status.available && status.startedAt !== undefined && status;
  };
  const active = await waitFor('readonly UTA startup', isActive, 30_000);

  await choose('lite');
  // Restored means that the service is gone as well, not just that the mode reads `lite`.
  const isRestored = async () => {
    const status = await readStatus();
    return status.mode === 'lite' && !status.available && status;
  };
  const final = await waitFor('lite mode restore', isRestored, 30_000);
  await pause(500);
  return { initialMode: initial.mode, activeMode: active.mode, activeStartedAt: active.startedAt, finalMode: final.mode };
}
