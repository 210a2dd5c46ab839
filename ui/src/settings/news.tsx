import { useState } from 'preact/hooks';
import type { NewsFeed } from '../../../src/core/news-section.ts';
import { Action, useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { askToConfirm } from '../dialog.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText } from '../schema-fields.tsx';
import { Toggle } from '../toggle.tsx';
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
              <label class="check">
                <input type="checkbox" name="enabled" defaultChecked={enabled} /> Collect news
              </label>
              <label>
                Minutes between two looks
                <input name="interval" type="number" min={1} required defaultValue={intervalMinutes} />
              </label>
              <label>
                Days to have at hand
                <input name="retention" type="number" min={1} required defaultValue={retentionDays} />
              </label>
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
                <Toggle isOn={feed.enabled} disabled={turn.isPending} turn={(enabled) => turn.mutate({ url: feed.url, enabled })}>
                  <span>
                    {feed.name}
                    {feed.description !== undefined && <span class="quiet block">{feed.description}</span>}
                  </span>
                </Toggle>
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
      <label>
        Name of a new feed
        <input name="name" required autocomplete="off" />
      </label>
      <label>
        Address (RSS or Atom)
        <input name="url" type="url" required autocomplete="off" />
      </label>
      <button disabled={add.isPending}>Add</button>
      <Problem error={add.error} />
    </form>
  );
}
