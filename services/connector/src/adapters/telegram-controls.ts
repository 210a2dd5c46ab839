// What the owner sees of his Inbox and of this chat's settings on Telegram, and what each press on such a page leads to.
import { truncate } from '@corvask/base/truncate.ts';
import { inboxFiles, parseContentReferences, isFileReference } from '@corvask/connector-protocol/content-references.ts';
import type { InboxEntry } from '#src/core/inbox-store.ts';
import { button, fitPageText, notice, TELEGRAM_CALLBACK_DATA_MAX, type TelegramButton, type TelegramForm } from './telegram-form.ts';

/**
 * The pattern in `parseTelegramControl` takes the entry positions 0 to 4 only, so a larger page
 * needs a wider pattern too.
 */
export const TELEGRAM_INBOX_PAGE_SIZE = 5;
const TELEGRAM_INBOX_FILE_PAGE_SIZE = 5;
const TELEGRAM_INBOX_TITLE_MAX = 48;
const TELEGRAM_INBOX_WORKSPACE_MAX = 28;
const TELEGRAM_INBOX_BODY_MAX = 72;
const TELEGRAM_INBOX_DETAIL_BODY_MAX = 1800;
const TELEGRAM_INBOX_FILENAME_MAX = 40;
const fileButtonMax = 24;

export type TelegramInboxScope = 'unread' | 'all';

/**
 * Each `index` counts from 0, but in different things: for `entry` and `entry-files` in the
 * entries of the list page, for `file-page` in the pages of files, and for `file` in all files of
 * the entry, not those of one page.
 */
export type TelegramControl =
  | { kind: 'older' | 'newer' | 'back' | 'files' | 'send' | 'cancel' }
  | { kind: 'scope'; scope: TelegramInboxScope }
  | { kind: 'push'; on: boolean }
  | { kind: 'entry' | 'entry-files' | 'file-page' | 'file'; index: number };

/**
 * An entry is held by its id, so it stays the same one when the list changes. A file is held by
 * its position, and is therefore looked up again at each step.
 */
export type TelegramInboxView =
  | { kind: 'detail'; entryId: string }
  | { kind: 'files'; entryId: string; page: number }
  /** `page` is where a cancelled question leads back to. */
  | { kind: 'confirm'; entryId: string; file: number; page: number }
  | { kind: 'requesting'; entryId: string; file: number };

/** What a page shows. */
export interface TelegramInboxSession {
  /** The cursors of the newer pages that the owner came from, the newest first in it as an empty text. */
  stack: string[];
  scope: TelegramInboxScope;
  /** The entry that is just newer than this page. */
  before?: string | undefined;
  /** The entries of the list, the newest first. */
  entryIds: string[];
  /** Absent while the list shows. */
  view?: TelegramInboxView | undefined;
}

/**
 * What the caller has to do next. `move` and `list` carry only a session, whose entries are still
 * to be loaded, and with `move` it is the old one, its cursors not yet moved. `show` has its page
 * ready.
 */
export type TelegramInboxTransition =
  | { kind: 'expired' }
  | { kind: 'error'; message: string }
  | { kind: 'settings'; push: boolean }
  | { kind: 'move'; to: 'older' | 'newer'; session: TelegramInboxSession }
  | { kind: 'list'; session: TelegramInboxSession }
  /** With `request` the runtime is asked for a file. */
  | { kind: 'show'; session: TelegramInboxSession; form: TelegramForm; request?: { entryId: string; docIndex: number } };

/**
 * The buttons further down write these texts out once more, so both places must change together.
 * Pages already sent keep their old texts: one that gets a new meaning here changes what those
 * buttons do.
 */
const controls = new Map<string, TelegramControl>([
  ['i:o', { kind: 'older' }],
  ['i:n', { kind: 'newer' }],
  ['i:s:u', { kind: 'scope', scope: 'unread' }],
  ['i:s:a', { kind: 'scope', scope: 'all' }],
  ['i:b', { kind: 'back' }],
  ['i:v', { kind: 'files' }],
  ['i:y', { kind: 'send' }],
  ['i:x', { kind: 'cancel' }],
  ['s:p:0', { kind: 'push', on: false }],
  ['s:p:1', { kind: 'push', on: true }],
]);
const numberedControls = { e: 'entry', f: 'entry-files', fp: 'file-page', d: 'file' } as const;

export function parseTelegramControl(data: string): TelegramControl | undefined {
  if (data.length > TELEGRAM_CALLBACK_DATA_MAX) return undefined;
  // Only one half of the pattern matches, and the filter drops the empty groups of the other:
  // `i:fp:12` leaves the whole text, `fp` and `12`, which makes a `file-page` with index 12.
  // `i:e:7` does not match, is not in the map either, and gives undefined.
  const [, kind, index] = /^i:(?:([ef]):([0-4])|(fp|d):(\d{1,3}))$/.exec(data)?.filter((part) => part !== undefined) ?? [];
  if (kind === undefined) return controls.get(data);
  return { kind: numberedControls[kind as keyof typeof numberedControls], index: Number(index) };
}

/** `entryOf` looks an entry up as it is now. */
export async function transitionTelegramInbox(
  session: TelegramInboxSession | undefined,
  control: TelegramControl,
  entryOf: (id: string) => Promise<InboxEntry | null>,
): Promise<TelegramInboxTransition> {
  // Comes before the look at the session, because the settings can be changed without an Inbox
  // page.
  if (control.kind === 'push') return { kind: 'settings', push: control.on };
  if (session === undefined) return { kind: 'expired' };
  const { view, entryIds } = session;

  /** Shows something of an entry, if there still is one. */
  const showing = async (
    id: string | undefined,
    show: (entry: InboxEntry) => { view: TelegramInboxView; form: TelegramForm } | undefined,
  ): Promise<TelegramInboxTransition> => {
    // Happens when a button counts further than the list: index 3 in a session with three entries.
    if (id === undefined) return { kind: 'expired' };
    const entry = await entryOf(id);
    if (entry === null) return { kind: 'error', message: 'That Inbox item is no longer available. Send /inbox again.' };
    const shown = show(entry);
    if (shown === undefined) return { kind: 'error', message: 'That file is no longer listed on this Inbox item. Send /inbox again.' };
    // The given session is not changed, only copied with another view. Scope, cursors and entries
    // stay, so that a later Back finds the same list.
    return { kind: 'show', session: { ...session, view: shown.view }, form: shown.form };
  };
  const detail = (id: string | undefined) =>
    showing(id, (entry) => ({ view: { kind: 'detail', entryId: entry.id }, form: formatTelegramInboxDetailPage(entry) }));
  // The view keeps the page that was asked for, even past the end; the formatter limits it anew
  // whenever the files are shown.
  const files = (id: string | undefined, page: number) =>
    showing(id, (entry) => ({ view: { kind: 'files', entryId: entry.id, page }, form: formatTelegramInboxFilesPage(entry, page) }));

  switch (control.kind) {
    case 'scope':
      // Cursors and entries belong to the list of the former scope, so the new list starts without
      // them, at its newest page.
      return { kind: 'list', session: { stack: [], scope: control.scope, entryIds: [] } };
    case 'older':
    case 'newer':
      return { kind: 'move', to: control.kind, session };
    case 'back':
      // Back goes up one level: from the files or the question to the entry, from anything else to
      // the list.
      if (view?.kind === 'files' || view?.kind === 'confirm') return detail(view.entryId);
      return { kind: 'list', session: { ...session, view: undefined } };
    case 'entry':
      return detail(entryIds[control.index]);
    case 'entry-files':
      return files(entryIds[control.index], 0);
    case 'files':
      return view?.kind === 'detail' ? files(view.entryId, 0) : { kind: 'expired' };
    case 'file-page':
      return view?.kind === 'files' || view?.kind === 'confirm' ? files(view.entryId, control.index) : { kind: 'expired' };
    case 'file': {
      const file = control.index;
      // Cancel needs a page to return to. When the files are not showing, it follows from the
      // position: file 7 is on page 1, the second one.
      const page = view?.kind === 'files' ? view.page : Math.floor(file / TELEGRAM_INBOX_FILE_PAGE_SIZE);
      // Without a view the position counts in the files of the session's first entry; with no
      // entries the press has expired.
      return showing(view?.entryId ?? entryIds[0], (entry) => {
        const name = fileNames(entry)[file];
        return name === undefined
          ? undefined
          : { view: { kind: 'confirm', entryId: entry.id, file, page }, form: formatTelegramInboxConfirmPage(name) };
      });
    }
    case 'cancel':
      return view?.kind === 'confirm' ? files(view.entryId, view.page) : { kind: 'expired' };
    // Only `send` is left here. A new kind of control without a case of its own would be taken for
    // it.
    default: {
      // Sending needs the question on display. Once the returned session is kept, its view is
      // `requesting`, and a second press on Send has expired instead of asking twice.
      if (view?.kind !== 'confirm') return { kind: 'expired' };
      const { entryId, file } = view;
      const next = await showing(entryId, (entry) => {
        const name = fileNames(entry)[file];
        return name === undefined
          ? undefined
          : { view: { kind: 'requesting', entryId, file }, form: formatTelegramInboxRequestingPage(name) };
      });
      // The request goes along only when the file was found again; an entry or file that has gone
      // leads to a message and no request.
      return next.kind === 'show' ? { ...next, request: { entryId, docIndex: file } } : next;
    }
  }
}

/** As the owner knows them: the last part of each path. */
const fileNames = (entry: InboxEntry): string[] =>
  inboxFiles(entry).map(({ path }) => path.replaceAll('\\', '/').split('/').at(-1)?.trim() || 'file');

/** The words of an entry, without the files that it refers to. */
function inboxProse({ body }: InboxEntry): string {
  // Copies the text between the file references, with `done` at the end of the last one left out.
  // This needs the references in the order of their positions. With a file at 4 to 7, the
  // characters 0 to 3 and those from 7 on remain. References to other things stay in the text.
  let prose = '';
  let done = 0;
  for (const { path, start, end } of parseContentReferences(body).references) {
    if (!isFileReference(path)) continue;
    prose += body.slice(done, start);
    done = end;
  }
  return (prose + body.slice(done)).trim();
}

function inboxEntryTitle(entry: InboxEntry): string {
  // The prose is trimmed already, so its first line is blank only if there is no prose at all.
  // Then the first file gives the title, and `||` lets an empty text fall through as well.
  const line = inboxProse(entry).split('\n', 1)[0]?.trim();
  return truncate(line || fileNames(entry)[0] || 'Inbox item', TELEGRAM_INBOX_TITLE_MAX);
}

/** "Desk · 2026-03-01 09:30", by the clock of this computer like the times in the reports. */
function inboxSource({ workspaceLabel, workspaceId, ts }: InboxEntry): string {
  const time = new Date(ts);
  // The Swedish form puts the year first, as in the example above. An unreadable time would
  // otherwise show as "Invalid Date".
  const when = Number.isNaN(time.getTime()) ? 'unknown time' : time.toLocaleString('sv-SE', { dateStyle: 'short', timeStyle: 'short' });
  return `${truncate(workspaceLabel || workspaceId, TELEGRAM_INBOX_WORKSPACE_MAX)} · ${when}`;
}

export interface TelegramInboxList {
  entries: InboxEntry[];
  scope: TelegramInboxScope;
  hasOlder: boolean;
  hasNewer: boolean;
}

/**
 * The entries must stand in the order of the session's `entryIds`: the text counts from 1, but the
 * button of the first one sends `i:e:0`, which is looked up there.
 */
export function formatTelegramInboxPage({ entries, scope, hasOlder, hasNewer }: TelegramInboxList): TelegramForm {
  const unread = scope === 'unread';
  const scopes = [button(unread ? '✓ Unread' : 'Unread', 'i:s:u'), button(unread ? 'All' : '✓ All', 'i:s:a')];
  const moves = [...(hasNewer ? [button('Newer', 'i:n')] : []), ...(hasOlder ? [button('Older', 'i:o')] : [])];
  const rows = (entryRows: TelegramButton[][]) => [scopes, ...entryRows, moves].filter((row) => row.length > 0);
  // An empty page behind newer ones does not mean an empty Inbox. It keeps the Newer button, so
  // that the owner can get back.
  if (entries.length === 0) {
    const none = unread ? 'No unread Inbox items. Switch to All for the full history.' : 'Inbox is empty.';
    return { text: hasNewer ? `No older ${unread ? 'unread ' : ''}Inbox items.` : none, actions: rows([]) };
  }
  const lines = [`Inbox · ${scope}`, ''];
  for (const [index, entry] of entries.entries()) {
    // Line breaks become spaces before the cut, so that each entry keeps to one line of prose
    // here.
    const prose = truncate(inboxProse(entry).replace(/\s+/g, ' '), TELEGRAM_INBOX_BODY_MAX);
    const files = inboxFiles(entry).length;
    lines.push(`${index + 1}. ${inboxEntryTitle(entry)}`, inboxSource(entry));
    if (prose !== '') lines.push(prose);
    if (files > 0) lines.push(`Files: ${files}`);
    lines.push('');
  }
  return {
    text: fitPageText(lines.join('\n')),
    actions: rows(entries.map((entry, index) => [button(`${index + 1} · ${inboxEntryTitle(entry)}`, `i:e:${index}`)])),
  };
}

export function formatTelegramInboxDetailPage(entry: InboxEntry): TelegramForm {
  const files = inboxFiles(entry).length;
  // Unlike the list, this shows the body itself, with its file references where they were written.
  // A body of blanks only counts as empty.
  const lines = [
    inboxEntryTitle(entry),
    inboxSource(entry),
    '',
    truncate(entry.body.trim(), TELEGRAM_INBOX_DETAIL_BODY_MAX) || 'No message body.',
  ];
  if (files > 0) lines.push('', `Files: ${files}`);
  const view = files > 0 ? [[button(files === 1 ? 'View 1 file' : `View ${files} files`, 'i:v')]] : [];
  return { text: fitPageText(lines.join('\n')), actions: [...view, [button('Back to Inbox', 'i:b')]] };
}

export function formatTelegramInboxFilesPage(entry: InboxEntry, requestedPage: number): TelegramForm {
  const names = fileNames(entry);
  // Must come before the pages are counted: without files the last page would be -1.
  if (names.length === 0) return { text: 'This Inbox item has no files.', actions: [[button('Back', 'i:b')]] };
  const lastPage = Math.ceil(names.length / TELEGRAM_INBOX_FILE_PAGE_SIZE) - 1;
  // The entry may have fewer files than when the button was made. With 7 files the last page is 1;
  // a request for page 4 shows that one, with files 6 and 7, whose buttons send `i:d:5` and
  // `i:d:6`.
  const page = Math.min(requestedPage, lastPage);
  const first = page * TELEGRAM_INBOX_FILE_PAGE_SIZE;
  const shown = names.slice(first, first + TELEGRAM_INBOX_FILE_PAGE_SIZE);
  const lines = shown.map((name, index) => `${first + index + 1}. ${truncate(name, TELEGRAM_INBOX_FILENAME_MAX)}`);
  const files = shown.map((name, index) => button(truncate(name, fileButtonMax), `i:d:${first + index}`));
  const moves = [
    ...(page > 0 ? [button('Prev', `i:fp:${page - 1}`)] : []),
    button('Back', 'i:b'),
    ...(page < lastPage ? [button('Next', `i:fp:${page + 1}`)] : []),
  ];
  // Five files make rows of two, two and one; with fewer, the rows left empty are dropped.
  const rows = [files.slice(0, 2), files.slice(2, 4), files.slice(4), moves].filter((row) => row.length > 0);
  return { text: fitPageText([`Files · ${inboxEntryTitle(entry)}`, '', ...lines].join('\n')), actions: rows };
}

/**
 * The buttons do not say which file is meant: that stands only in the `confirm` view of the
 * session.
 */
const formatTelegramInboxConfirmPage = (name: string): TelegramForm => ({
  text: `Send the current version of ${truncate(name, TELEGRAM_INBOX_FILENAME_MAX)}?\n\nBrivora will read the live Workspace file now. This does not mark the Inbox item read.`,
  actions: [[button('Send', 'i:y'), button('Cancel', 'i:x')]],
});

const formatTelegramInboxRequestingPage = (name: string): TelegramForm =>
  notice(`Requesting the current version of ${truncate(name, TELEGRAM_INBOX_FILENAME_MAX)}…`);

/**
 * The button names the state to be set and does not toggle, so a repeated press on an old page
 * changes nothing more.
 */
export const formatTelegramSettingsPage = (push: boolean): TelegramForm => ({
  text: [
    'Telegram settings',
    '',
    `Inbox push: ${push ? 'On' : 'Off'}`,
    push ? 'New Inbox items arrive in this chat as they land.' : 'New Inbox items stay in Brivora. Use /inbox when you want to look.',
  ].join('\n'),
  actions: [[push ? button('Turn off push', 's:p:0') : button('Turn on push', 's:p:1')]],
});
