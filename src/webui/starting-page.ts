// The page that is served while the runtime still opens its records: it shows the step and its progress.
import { startingAnswer, type StartingStep } from '@corvask/base/starting-answer.ts';
import type { WebApp } from './web-app.ts';

export type StartingPage = ReturnType<typeof createStartingPage>;

/** What the web address answers while the runtime starts. The supervisor's log names the steps by it. */
export function createStartingPage() {
  let now: StartingStep = { starting: '' };
  const app: WebApp = {
    fetch({ url }) {
      const { headers, body } = startingAnswer(new URL(url).pathname, now);
      return new Response(body, { status: 503, headers });
    },
  };
  return {
    app,
    /** Begins a step that may take long, and gives the function to call with its progress. */
    step: (doing: string) => (done: number) => {
      now = { starting: doing, done };
    },
  };
}
