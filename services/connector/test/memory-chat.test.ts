import { describeAdapter } from './adapter-suite.ts';
import { MemoryChat } from './memory-chat.ts';

describeAdapter('The chat in memory', async () => {
  const chat = new MemoryChat();
  return {
    registration: chat.registration,
    settings: { botToken: 'a secret/of the bot, 1234567890' },
    people: { owner: '1', stranger: '2' },
    say: (userId, text) => chat.say(userId, text),
    received: () => chat.received,
    refuse: (reason) => {
      chat.refusal = new Error(reason);
    },
    fallSilent: () => {
      const { promise, resolve } = Promise.withResolvers<void>();
      chat.ready = promise;
      return resolve;
    },
    [Symbol.asyncDispose]: async () => undefined,
  };
});
