import { useState } from 'preact/hooks';
import type { NewsFeed } from '../../../src/core/news-section.ts';
import { Action, useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { askToConfirm } from '../dialog.tsx';
import { Check, Field } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText } from '../schema-fields.tsx';
import { changeSection, SectionForm, useConfig } from './section-form.tsx';

const changeFeeds = (change: (feeds: NewsFeed[]) => NewsFeed[]) =>
  changeSection('news', (stored) => ({ ...stored, feeds: change(stored.feeds) }));

export function News() {
  return (
    <>
      <p class="quiet">Changes count once you have stopped Brivora and started it again.</p>
      <section class="card">
        <SectionForm
          name="news"
          read={(form, stored) => ({
            ...stored,
            enabled: form.has('enabled'),
            intervalMinutes: Number(enteredText(form, 'interval')),
            retentionDays: Number(enteredText(form, 'retention')),
          })}
        >
          {({ enabled, intervalMinutes, retentionDays }) => (
            <>
              <Check name="enabled" defaultChecked={enabled} label="Collect news" />
              <Field label="Minutes between two looks" name="interval" type="number" min={1} required defaultValue={intervalMinutes} />
              <Field label="Days to have at hand" name="retention" type="number" min={1} required defaultValue={retentionDays} />
            </>
          )}
        </SectionForm>
      </section>
      <Feeds />
    </>
  );
}

const remove = async ({ url, name }: NewsFeed) => {
  const question = { title: `Remove ${name}?`, text: 'What it has brought stays.', yes: 'Remove it' };
  if (await askToConfirm(question)) await changeFeeds((feeds) => feeds.filter((feed) => feed.url !== url));
};

function Feeds() {
  const config = useConfig();
  const turn = useAction(
    ({ url, enabled }: Pick<NewsFeed, 'url' | 'enabled'>) =>
      changeFeeds((feeds) => feeds.map((feed) => (feed.url === url ? { ...feed, enabled } : feed))),
    ['config'],
  );
  return (
    <section class="card">
      <h3>Feeds</h3>
      <Problem error={turn.error} />
      <Answer of={config}>
        {({ news: { feeds } }) => (
          <ul class="list">
            {feeds.map((feed) => (
              <li key={feed.url} class="row">
                <Check
                  checked={feed.enabled}
                  disabled={turn.isPending}
                  turn={(enabled) => turn.mutate({ url: feed.url, enabled })}
                  label={
                    <span>
                      {feed.name}
                      {feed.description !== undefined && <span class="quiet block">{feed.description}</span>}
                    </span>
                  }
                />
                <Action run={() => remove(feed)} refresh={['config']}>
                  Remove
                </Action>
              </li>
            ))}
          </ul>
        )}
      </Answer>
      <NewFeed />
    </section>
  );
}

function NewFeed() {
  const [round, setRound] = useState(0);
  const add = useAction(
    (form: HTMLFormElement) => {
      const name = enteredText(form, 'name');
      const url = enteredText(form, 'url');
      const source = name.toLowerCase().replace(/[^a-z\d]+/g, '-');
      return changeFeeds((feeds) => {
        if (feeds.some((feed) => feed.url === url)) throw new Error('This feed is there already.');
        return [...feeds, { name, url, source, enabled: true }];
      });
    },
    ['config'],
    () => setRound(round + 1), // an empty form for the next one
  );
  return (
    <form key={round} class="line" onSubmit={formHandler((form) => add.mutate(form))}>
      <Field label="Name of a new feed" name="name" required />
      <Field label="Address (RSS or Atom)" name="url" type="url" required />
      <button disabled={add.isPending}>Add</button>
      <Problem error={add.error} />
    </form>
  );
}
