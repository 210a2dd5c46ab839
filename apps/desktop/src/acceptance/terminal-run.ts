/*
 * Creates a workspace, starts a shell session in it and connects to its terminal over the bridge,
 * succeeding once the terminal reports that it is attached. Everything happens in the page, with a
 * console warning at each stage to show where a run got stuck. Paths and connection are noted as
 * soon as they exist, so the cleanup undoes just what was made, whether the run passed or failed.
 */
import { runInPage, type PageTools, type PageWindow } from '../page-script.ts';

/** A workspace, a shell in it, and the bridge's way to its terminal. */
export async function runRendererPtySmoke(window: PageWindow, env: NodeJS.ProcessEnv): Promise<string> {
  // Read here and passed along as data, as the page has no access to the shell's environment.
  const isKept = env['BRIVORA_DESKTOP_SMOKE_KEEP_WORKSPACE'] === '1';
  const { workspaceId, sessionId, keyboardInputSourceId } = await runInPage(window, openTerminal, { isKept });
  return ` workspace=${workspaceId} session=${sessionId} inputSource=${keyboardInputSourceId ?? 'unknown'}`;
}

async function openTerminal({ page, send, readAnswer, jsonOrText, until }: PageTools, { isKept }: { isKept: boolean }) {
  // oxlint-disable-next-line unicorn/consistent-function-scoping -- the page gets this function alone
  const stage = (name: string) => console.warn(`[desktop-pty-smoke] renderer stage=${name}`);
  // Reports the headers and the body apart, which tells a server that never answers from an answer
  // that never ends.
  async function post<T>(path: string, json: unknown): Promise<T> {
    const response = await send('POST', path, json);
    stage(`response-headers status=${response.status}`);
    return readAnswer<T>(response).finally(() => stage('response-body'));
  }

  stage('bridge');
  const { pty, keyboard } = page.brivora ?? {};
  if (!pty) throw new Error('window.brivora.pty missing');
  if (!keyboard?.getInputSourceId) throw new Error('window.brivora.keyboard missing');
  // Null is a valid answer and is printed as `unknown`; other values that aren't strings fail the
  // check.
  const keyboardInputSourceId = await keyboard.getInputSourceId();
  if (keyboardInputSourceId !== null && typeof keyboardInputSourceId !== 'string')
    throw new Error('keyboard input source bridge returned an invalid value');

  let workspacePath: string | undefined;
  let sessionPath: string | undefined;
  let connection: string | undefined;
  try {
    stage('create-workspace');
    const tag = `electron-smoke-${Date.now().toString(36)}`;
    const { workspace } = await post<{ workspace: { id: string } }>('/api/workspaces', { tag, template: 'chat' });
    workspacePath = `/api/workspaces/${encodeURIComponent(workspace.id)}`;

    stage('spawn-shell');
    const { sessionId } = await post<{ sessionId: string }>(`${workspacePath}/sessions/spawn`, { agent: 'shell' });
    sessionPath = `${workspacePath}/sessions/${encodeURIComponent(sessionId)}`;

    stage('connect-pty');
    connection = pty.connect({ sessionId, cols: 80, rows: 24 });
    let attached: { kittyKeyboardFlags?: unknown } | undefined;
    let closeCode: number | undefined;
    const listeners = [
      pty.onMessage(connection, ({ type, data }) => {
        // Data other than control messages is shell output and is ignored here.
        const message = (type === 'control' ? jsonOrText(data) : null) as { type?: string; kittyKeyboardFlags?: unknown } | null;
        // Keeps the first such message if several come.
        if (message?.type === 'attached') attached ??= message;
      }),
      pty.onClose(connection, ({ code }) => (closeCode = code)),
    ];
    // An attachment counts even if the terminal has closed since. A close without one is thrown
    // with its code, as in `PTY closed before attach: 4404`.
    const isAttached = () => {
      if (attached === undefined && closeCode !== undefined) throw new Error(`PTY closed before attach: ${closeCode}`);
      return attached;
    };
    // The listeners go on success, close and timeout alike.
    const message = await until(isAttached, 10_000, 'PTY attached timeout').finally(() => listeners.forEach((remove) => remove()));
    // Tests the type and not the truth of the value, because 0 is a valid set of flags.
    if (typeof message.kittyKeyboardFlags !== 'number') throw new Error('PTY attach omitted Kitty keyboard flags');

    stage('attached');
    return { ok: true, workspaceId: workspace.id, sessionId, attached: message, keyboardInputSourceId };
  } finally {
    // The connection is closed even if the workspace is kept.
    if (connection !== undefined) pty.close(connection);
    if (!isKept) {
      // The session is paused before its workspace is deleted. Errors of both calls are swallowed,
      // so they can't replace the result or the error that led here.
      if (sessionPath !== undefined) await send('POST', `${sessionPath}/pause`).catch(() => undefined);
      if (workspacePath !== undefined) await send('DELETE', workspacePath).catch(() => undefined);
    }
  }
}
