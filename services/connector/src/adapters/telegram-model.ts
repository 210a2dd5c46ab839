// The panel on which the owner chooses what the Session behind this chat thinks with. The runtime knows credentials and models:
// each choice is shown as it would be, and saved only when he says so.
import { randomBytes } from 'node:crypto';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { truncate } from '@corvask/base/truncate.ts';
import type { ConnectorModelPanel, ConnectorModelSelection } from '@corvask/connector-protocol/session-model.ts';
import type { ConnectorAdapterContext } from '../core/connector-adapter.ts';
import type { TelegramChat } from './telegram-chat.ts';
import { button, notice, PageMap, type TelegramForm, type TelegramPage } from './telegram-form.ts';

type SessionModel = NonNullable<ConnectorAdapterContext['sessionModel']>;
type Field = keyof ConnectorModelSelection;

interface PanelState {
  panel: ConnectorModelPanel;
  /** When it is no longer to be used. */
  expiry: number;
  /** New each time that the panel is drawn: only its latest buttons count. */
  nonce: string;
  /** The field that is being chosen, and the page of its options. */
  field?: Field | undefined;
  page: number;
  busy: boolean;
}

const lifeMs = 10 * 60_000;
const maxPanels = 50;
const pageSize = 6;
const labelMax = 60;
const fields: readonly Field[] = ['credential', 'model', 'effort'];
const expiredText = 'This panel expired. Open /model again.';

const newNonce = (): string => randomBytes(6).toString('hex');
const pagesOf = (options: readonly unknown[]): number => Math.max(1, Math.ceil(options.length / pageSize));

export class TelegramModelControls {
  readonly #chat: TelegramChat;
  readonly #clock: Clock;
  readonly #states = new PageMap<PanelState>(maxPanels);

  constructor(chat: TelegramChat, clock: Clock = systemClock) {
    this.#chat = chat;
    this.#clock = clock;
  }

  /** A new panel. A model that the runtime does not list can be named. */
  async open(chatId: string, sessionModel: SessionModel, model?: string): Promise<void> {
    try {
      let panel = await sessionModel({});
      if (model !== undefined) panel = await sessionModel(selectionRequest(panel, { ...panel.selection, model, effort: null }));
      const state = { panel, expiry: this.#clock.now() + lifeMs, nonce: newNonce(), page: 0, busy: false };
      this.#states.set(await this.#chat.presentForm(chatId, panelForm(state)), state);
    } catch (error) {
      await this.#replyFailure(chatId, error);
    }
  }

  async press(pressId: string, page: TelegramPage, data: string, sessionModel: SessionModel): Promise<void> {
    const [, nonce, action = '', argument = ''] = data.split(':');
    const state = this.#states.get(page);
    if (state === undefined || state.nonce !== nonce || this.#clock.now() > state.expiry) {
      await this.#chat.acknowledgePress(pressId, expiredText);
      return;
    }
    if (state.busy) {
      await this.#chat.acknowledgePress(pressId, 'Saving your selection…');
      return;
    }
    state.busy = true;
    try {
      if (!(await this.#chat.acknowledgeInTime(pressId, page.chatId))) return;
      if (action === 'close') {
        this.#states.delete(page);
        await this.#chat.editForm(page, notice('Model settings closed. No further changes saved.'));
        return;
      }
      Object.assign(state, await applyPress(state, action, argument, sessionModel), { nonce: newNonce() });
      await this.#chat.editForm(page, panelForm(state));
    } catch (error) {
      await this.#replyFailure(page.chatId, error);
    } finally {
      state.busy = false;
    }
  }

  #replyFailure = (chatId: string, error: unknown): Promise<void> =>
    this.#chat.reply(chatId, `Could not change model settings: ${errorMessage(error) || 'Open /model and try again.'}`);
}

const selectionRequest = ({ resumeId, revision }: ConnectorModelPanel, selection: ConnectorModelSelection) => ({
  resumeId,
  revision,
  selection,
});

/** What a press changes of a panel. */
async function applyPress(state: PanelState, action: string, argument: string, sessionModel: SessionModel): Promise<Partial<PanelState>> {
  const { panel, field } = state;
  const chosen = fields.find((name) => name === argument);
  if (action === 'back') return { field: undefined };
  if (action === 'field' && chosen !== undefined) return { field: chosen, page: 0 };
  if (action === 'save') {
    return { panel: await sessionModel({ ...selectionRequest(panel, panel.selection), apply: true }), field: undefined };
  }
  if (field !== undefined && /^\d+$/.test(argument)) {
    const options = optionsOf(panel, field);
    if (action === 'page') return { page: Math.min(Number(argument), pagesOf(options) - 1) };
    if (action === 'pick') {
      const option = options[Number(argument)];
      if (option === undefined) throw new Error('This option is no longer available. Open /model again.');
      const dependent = { credential: { model: null, effort: null }, model: { effort: null }, effort: {} }[field];
      const selection = { ...panel.selection, ...dependent, [field]: option.id };
      return { panel: await sessionModel(selectionRequest(panel, selection)), field: undefined };
    }
  }
  throw new Error('Unknown control. Open /model again.');
}

/** Without a model, a credential uses its own; the agent's login has none. */
const defaultModel = ({ selection }: ConnectorModelPanel): string =>
  selection.credential === 'native' ? 'Runtime default' : 'Credential default';

function optionsOf(panel: ConnectorModelPanel, field: Field): { id: string | null; label: string }[] {
  switch (field) {
    case 'credential':
      return panel.credentials;
    case 'model':
      return [{ id: null, label: defaultModel(panel) }, ...panel.models];
    default:
      return [{ id: null, label: 'Runtime default' }, ...panel.efforts.map((name) => ({ id: name, label: name }))];
  }
}

function panelForm({ panel, nonce, field, page }: PanelState): TelegramForm {
  const { selection, credentials, runtime, running, saved } = panel;
  const actionButton = (label: string, action: string) =>
    button(label.length > labelMax ? truncate(label, labelMax - 2) : label, `mdl:${nonce}:${action}`);
  const lines = [
    saved ? 'Saved · applies to the next turn' : 'Session model settings · preview',
    `Runtime: ${runtime} (fixed)`,
    `Credential: ${credentials.find(({ id }) => id === selection.credential)?.label ?? 'Unavailable'}`,
    `Model: ${selection.model ?? defaultModel(panel)}`,
    `Effort: ${selection.effort ?? 'Runtime default'}`,
    '',
    running ? 'The current run keeps its original settings.' : 'Changes affect this Session only.',
    'Choose options, then Save. Workspace defaults stay unchanged.',
    'For a custom model: /model <model-id>',
  ];
  if (field === undefined) {
    const choices = [
      actionButton('Credential', 'field:credential'),
      actionButton('Model', 'field:model'),
      actionButton('Effort', 'field:effort'),
    ];
    return { text: lines.join('\n'), actions: [choices, [actionButton('Save', 'save'), actionButton('Close', 'close')]] };
  }
  const options = optionsOf(panel, field);
  const first = page * pageSize;
  const rows = options
    .slice(first, first + pageSize)
    .map(({ id, label }, index) => [actionButton(id === selection[field] ? `✓ ${label}` : label, `pick:${first + index}`)]);
  const moves = [
    ...(page > 0 ? [actionButton('‹ Previous', `page:${page - 1}`)] : []),
    ...(first + pageSize < options.length ? [actionButton('Next ›', `page:${page + 1}`)] : []),
  ];
  lines.push('', `Choose ${field} · page ${page + 1}/${pagesOf(options)}`);
  return { text: lines.join('\n'), actions: [...rows, ...(moves.length > 0 ? [moves] : []), [actionButton('Back', 'back')]] };
}
