// Parts of the package that it describes only as a whole.
declare module 'undici/lib/dispatcher/agent.js' {
  export { Agent as default } from 'undici';
}
declare module 'undici/lib/global.js' {
  const dispatchers: Pick<typeof import('undici'), 'setGlobalDispatcher'>;
  export default dispatchers;
}
