// The pages that are fetched when the first of them is opened. On a slow line one file comes sooner than thirty.
export { Guide } from '../first-run/guide.tsx';
export { Automation } from './automation.tsx';
export { Connectors } from './connectors.tsx';
export { Developer } from './developer.tsx';
export { Inbox } from './inbox.tsx';
export { Issues } from './issues.tsx';
export { Market } from './market.tsx';
export { Office } from './office.tsx';
export { Prediction, Verdane } from './research.tsx';
export { Chat } from './sessions.tsx';
export { Settings } from './settings.tsx';
export { Tracked } from './tracked.tsx';
export { Trading } from './trading.tsx';
export { Workspaces } from './workspaces.tsx';
