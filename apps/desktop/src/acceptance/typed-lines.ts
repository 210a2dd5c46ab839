// What the check of the workspaces types into a shell. Each marker is put together by printf, so that the echo of a typed line never
// holds one.
const printMarker = (ending: 'READY' | 'OK', word: string) => `printf '__BRIVORA_%s_${ending}__\\n' ${word}`;
const agentCommands = ['nerith', 'nerith-workspace', 'helmspar', 'nerith-uta'];

/** What the model at the given endpoint is expected to do: to a prompt with `marker` it makes this Issue, then it says this text. */
export const ACCEPTANCE = {
  marker: 'BRIVORA_PACKAGED_WORKSPACE_CLI_ACCEPTANCE',
  agentIssueId: 'brivora-agent-cli-acceptance',
  assistantText: 'Brivora Workspace CLI acceptance completed.',
  apiKey: 'xk_mock_rv',
  model: 'brivora-workspace-acceptance',
} as const;

export const SHELL_ISSUE_ID = 'brivora-shell-cli-contract';
export const SCHEDULED_ISSUE_ID = 'brivora-scheduled-agent-acceptance';

// A failing command's own words would be lost on systems where its errors go elsewhere.
const printFailure = `printf '__BRIVORA_WORKSPACE_%s_FAILED__ %s %s\\n%s\\n' CLI_STEP "$bv_label" "$bv_status" "$bv_output"`;
const defineStep = `bv_step() { bv_label=$1; shift; bv_output=$("$@" 2>&1); bv_status=$?; if [ "$bv_status" -ne 0 ]; then ${printFailure}; return "$bv_status"; fi; }`;

const agentPrompt = [
  `${ACCEPTANCE.marker}: preserve these literal characters & | < > ^ % ! "quoted" 中文,`,
  'execute the requested Workspace CLI acceptance action, then report completion.',
].join(' ');

export const TYPED_LINES = {
  probe: printMarker('READY', 'SHELL'),
  helper: `${defineStep}; ${printMarker('READY', 'STEP_HELPER')}`,
  /** With WORKSPACE for its id. */
  contract: [
    `test "$VD_WS_ID" = 'WORKSPACE'`,
    'test -n "$BRIVORA_TOOL_URL"',
    'test -n "$BRIVORA_TOOL_SOCKET"',
    ...agentCommands.map((name) => `command -v ${name} >/dev/null`),
    printMarker('OK', 'CLI_ENV'),
    ...agentCommands.map((name) => `bv_step ${name}-manifest ${name === 'nerith' ? 'env BRIVORA_CLI_DEBUG=1 ' : ''}${name} --help`),
    printMarker('OK', 'CLI_MANIFESTS'),
    'git rev-parse --is-inside-work-tree | grep -qx true',
    printMarker('OK', 'GIT'),
    `nerith-workspace issue create --id ${SHELL_ISSUE_ID} --title "Brivora shell CLI contract" >/dev/null`,
    `nerith-workspace issue show --id ${SHELL_ISSUE_ID} >/dev/null`,
    printMarker('OK', 'WORKSPACE_CLI_CONTRACT'),
  ].join(' && '),
  /** With TIME for when it is due. */
  scheduledIssue: [
    `nerith-workspace issue create --id ${SCHEDULED_ISSUE_ID} --title "Brivora scheduled agent acceptance"`,
    `--assignee @new-each-run --agent pi --when '{"kind":"at","at":"TIME"}' --what '${agentPrompt}' >/dev/null && ${printMarker('OK', 'SCHEDULED_ISSUE')}`,
  ].join(' '),
};
