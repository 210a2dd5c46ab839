/*
 * Walks the first-run guide in the page from the language step to the broker step. Before the
 * first click it confirms over the bridge and the HTTP API that the home is locked by the
 * environment, the chat workspace exists, the agent is installed and trading is in `lite` mode. If
 * the agent isn't ready, it saves a credential through the form. Clicks and waits alternate, since
 * each click acts on whatever step is showing then.
 */
import type { ProjectWorkspaceSetup } from '#src/workspaces/lifecycle/project-workspaces.ts';
import type { RuntimeReadinessSnapshot } from '#src/workspaces/headless/runtime-readiness.ts';
import { runInPage, type PageTools, type PageWindow } from '../page-script.ts';

/** The first steps of a new home, up to the choice of a broker, with the agent program that came along. */
export async function runRendererOnboardingSmoke(window: PageWindow): Promise<string> {
  const { step, tradingMode, piPath, runtimeStatus, runtimeSource, dataHome } = await runInPage(window, takeFirstSteps);
  // `managed` is printed when the agent's entry has no program path.
  return ` step=${step} mode=${tradingMode} pi=${piPath ?? 'managed'} runtime=${runtimeStatus}/${runtimeSource} data=${dataHome}`;
}

async function takeFirstSteps({ page, requestJson, waitFor: waitLong, byTestId }: PageTools) {
  // Gives the waits of this check 12 seconds unless they name their own limit.
  const waitFor = <T>(label: string, look: () => T | Promise<T>, ms = 12_000) => waitLong(label, look, ms);
  const bridge = await waitFor('Electron preload bridge', () => {
    // `pty` and `updater` are awaited but not used afterwards; the result is falsy until all four
    // parts are there.
    const { runtime, pty, dataHome, updater } = page.brivora ?? {};
    return runtime && pty && dataHome && updater && { runtime, dataHome };
  });
  const { userDataHome } = await bridge.runtime.info();
  const { currentHome, source, selectionLock } = await bridge.dataHome.getStatus();
  if (currentHome !== userDataHome) throw new Error('data-home bridge disagrees with runtime info');
  if (source !== 'environment' || selectionLock !== 'brivora-home-env')
    throw new Error('isolated packaged smoke should be locked by BRIVORA_HOME');

  // The interface asks for it when it opens.
  const isPrepared = async () => {
    const { pending } = await requestJson<ProjectWorkspaceSetup>('GET', '/api/workspaces/project-setup');
    const { workspaces } = await requestJson<{ workspaces: { template: string }[] }>('GET', '/api/workspaces');
    // `every` is true for an empty list, so having no workspaces at all also counts as not
    // prepared.
    if (pending.length > 0 || workspaces.every(({ template }) => template !== 'chat')) throw new Error('new project did not prepare Chat');
    return true;
  };
  await waitFor('Chat workspace', isPrepared, 60_000);

  const { agents } = await requestJson<{ agents: { id: string; installed: boolean; binPath: string | null }[] }>(
    'GET',
    '/api/workspaces/agents',
  );
  const pi = agents.find(({ id }) => id === 'pi');
  if (!pi?.installed) throw new Error('managed Pi was not detected by packaged /agents');
  const { mode: tradingMode } = await requestJson<{ mode: string }>('GET', '/api/trading/status');
  if (tradingMode !== 'lite') throw new Error(`expected fresh onboarding trading mode to be lite, got ${tradingMode}`);

  // Looked up anew at each call, because the step changes while the guide moves on.
  const step = () => byTestId('first-run-guide-step')?.getAttribute('data-onboarding-step');
  const primaryButton = () => byTestId('first-run-guide-primary');
  // False without a button too: the first half passes then, but the missing attribute equals no
  // action.
  const primaryIs = (action: string) => !primaryButton()?.disabled && primaryButton()?.getAttribute('data-onboarding-action') === action;
  const goOn = () => {
    const button = primaryButton();
    if (!button) throw new Error('first-run primary button missing');
    button.click();
  };
  await waitFor('first-run guide', () => byTestId('first-run-guide'));
  await waitFor('language step', () => step() === 'language');
  goOn();
  // The step after the language is called `lite` in the page. Waiting for it keeps the next press
  // from hitting the language step again.
  await waitFor('welcome step', () => step() === 'lite');
  goOn();
  await waitFor('AI access step', () => step() === 'ai');

  // Undefined while the state is still open (`unknown` or `checking`), so that a wait on it goes
  // on until there is a verdict, good or bad.
  const readPi = async () => {
    const row = (await requestJson<RuntimeReadinessSnapshot>('GET', '/api/agent-runtimes/readiness')).agents['pi'];
    return row && row.status !== 'unknown' && row.status !== 'checking' ? row : undefined;
  };
  const tried = await waitFor('initial Pi runtime readiness', readPi, 60_000);
  // An agent that is ready from the start needs no credential, and the form is skipped.
  if (!tried.ready) {
    const saveButton = () => byTestId('credential-modal-primary');
    // The action may sit on the primary button or on a button of its own; whichever is there gets
    // pressed.
    const add = await waitFor('AI credential action', () =>
      primaryIs('add-credential') ? primaryButton() : byTestId('first-run-guide-add-provider'),
    );
    add.click();
    // The form comes filled in; its first press tries what it holds.
    (await waitFor('credential modal', saveButton)).click();
    // The same button serves both presses. It has to be enabled and read `Save` before the second
    // one; the last operand hands back the button itself.
    const verified = await waitFor('verified credential', () => {
      const button = saveButton();
      return button && !button.disabled && button.textContent.trim() === 'Save' && button;
    });
    verified.click();
    // The form counts as closed once its button is gone from the page.
    await waitFor('credential modal close', () => !saveButton());
  }
  // Stricter than `readPi`: a verdict other than ready is thrown with its status and message, so
  // that the cause can be named.
  const isReady = async () => {
    const row = await readPi();
    if (!row || (row.ready && row.status === 'ready')) return row;
    throw new Error(`Pi readiness was ${row.status}: ${row.message ?? 'no detail'}`);
  };
  const ready = await waitFor('Pi runtime readiness', isReady, 60_000);
  // The guide may have moved to the broker step by itself or may still wait for a press on the AI
  // step; both will do.
  const mayGoOn = async () => (await readPi())?.ready && (step() === 'broker' || (step() === 'ai' && primaryIs('continue')));
  await waitFor('AI ready primary button', mayGoOn, 60_000);
  // Pressed on the AI step alone, since a press on the broker step would go past the end of this
  // check.
  if (step() === 'ai') goOn();
  await waitFor('broker step', () => step() === 'broker');
  return {
    ok: true,
    step: 'broker',
    piPath: pi.binPath || null,
    runtimeStatus: ready.status,
    runtimeSource: ready.source,
    tradingMode,
    dataHome: currentHome,
  };
}
