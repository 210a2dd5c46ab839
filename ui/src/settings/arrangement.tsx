import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { ActivityPageId, UiLayout, UiLayoutGroup } from '../../../src/core/ui-layout.ts';
import { useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { put } from '../api.ts';
import { Button } from '../button.tsx';
import { Check, Field } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { groupNames, pages } from '../pages.ts';
import { enteredText } from '../schema-fields.tsx';
import { useGet } from '../use-get.ts';

const titleOf = ({ id, label }: UiLayoutGroup): string => label ?? groupNames[id] ?? id;

type Step = -1 | 1;

function movedGroup(groups: UiLayoutGroup[], id: string, step: Step): UiLayoutGroup[] {
  const from = groups.findIndex((group) => group.id === id);
  const group = groups[from];
  return group === undefined ? groups : groups.toSpliced(from, 1).toSpliced(Math.max(0, from + step), 0, group);
}

/** By one place; past the end of its group a page goes on into the next. */
function movedPage(groups: UiLayoutGroup[], page: ActivityPageId, step: Step): UiLayoutGroup[] {
  const at = groups.findIndex(({ items }) => items.includes(page));
  const place = (groups[at]?.items.indexOf(page) ?? 0) + step;
  const stays = place >= 0 && place < (groups[at]?.items.length ?? 0);
  const to = stays ? at : at + step;
  if (groups[to] === undefined) return groups;
  return groups.map((group, index) => {
    const items = group.items.filter((item) => item !== page);
    if (index !== to) return { ...group, items };
    return { ...group, items: items.toSpliced(stays ? place : step === 1 ? 0 : items.length, 0, page) };
  });
}

/** Its pages come to the first one. */
const withoutGroup = (groups: UiLayoutGroup[], { id, items }: UiLayoutGroup): UiLayoutGroup[] =>
  groups.filter((group) => group.id !== id).map((group, index) => (index === 0 ? { ...group, items: [...group.items, ...items] } : group));

/** The pages at the left: their order, their groups, and which of them are shown. */
export function Arrangement() {
  const layout = useGet<UiLayout>(['layout'], '/ui-layout', { refetchInterval: false });
  return (
    <>
      <p class="quiet">“Overview” and “Orders” always stand above them.</p>
      <Answer of={layout}>{(stored) => <Editor stored={stored} />}</Answer>
    </>
  );
}

function Editor({ stored }: { stored: UiLayout }) {
  const [draft, setDraft] = useState<UiLayout>();
  const { groups, hidden } = draft ?? stored;
  const save = useAction(
    () => put('/ui-layout', draft),
    ['layout'],
    () => setDraft(undefined),
  );
  const change = (next: Partial<UiLayout>) => setDraft({ ...(draft ?? stored), ...next });
  // A row that moves loses the focus. It gets it back, so that the same button can be pressed again by keyboard.
  const pressed = useRef('');
  useLayoutEffect(() => {
    document.getElementById(pressed.current)?.focus();
    pressed.current = '';
  }, [groups]);
  const moveButtons = (id: string, name: string, move: (step: Step) => UiLayoutGroup[]) =>
    ([-1, 1] as const).map((step) => (
      <Button
        key={step}
        id={`${id} ${step}`}
        aria-label={`Move ${name} ${step === 1 ? 'down' : 'up'}`}
        onClick={(event) => {
          pressed.current = event.currentTarget.id;
          change({ groups: move(step) });
        }}
      >
        {step === 1 ? '↓' : '↑'}
      </Button>
    ));
  return (
    <>
      {groups.map((group) => (
        <section key={group.id} class="card">
          <header class="title">
            <h3>{titleOf(group)}</h3>
            <span class="actions">
              {group.label !== undefined && (
                <Button onClick={() => change({ groups: withoutGroup(groups, group) })}>Remove the group</Button>
              )}
              {moveButtons(`group ${group.id}`, titleOf(group), (step) => movedGroup(groups, group.id, step))}
            </span>
          </header>
          <ul class="list">
            {group.items.map((page) => {
              const name = pages[page]?.name ?? page;
              return (
                <li key={page} class="row">
                  <Check
                    checked={!hidden.includes(page)}
                    disabled={page === 'settings'}
                    turn={(isShown) => change({ hidden: isShown ? hidden.filter((other) => other !== page) : [...hidden, page] })}
                    label={name}
                  />
                  <span class="actions">{moveButtons(`page ${page}`, name, (step) => movedPage(groups, page, step))}</span>
                </li>
              );
            })}
          </ul>
        </section>
      ))}
      <form
        class="line"
        onSubmit={formHandler((form) => {
          change({ groups: [...groups, { id: `custom:${Date.now().toString(36)}`, label: enteredText(form, 'label'), items: [] }] });
          form.reset();
        })}
      >
        <Field label="Name of a group of your own" name="label" required maxLength={40} />
        <button>Add the group</button>
      </form>
      <Problem error={save.error} />
      <footer>
        {save.isSuccess && draft === undefined && <span role="status">Saved.</span>}
        {draft !== undefined && <Button onClick={() => setDraft(undefined)}>Undo the changes</Button>}
        <Button class="main" disabled={draft === undefined || save.isPending} onClick={() => save.mutate()}>
          Save
        </Button>
      </footer>
    </>
  );
}
