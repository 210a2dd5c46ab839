// Node's HTTP for processes that do without `fetch`, such as the supervisor and the launcher. An import of 'node:http' reads all that it
// exports, and the browser's WebSocket among that loads `fetch` and HTTP/2: up to 14 MB of memory, and longer starts.
export const { Agent, createServer, request } = process.getBuiltinModule('node:http');
