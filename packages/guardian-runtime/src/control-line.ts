// At a home's control endpoint one line of JSON is asked, and one is answered.
import type { Socket } from 'node:net';

/** Calls `onLine` once: with the first line that comes, or with nothing when more than `maxBytes` come before its end. */
export function readLine(socket: Socket, maxBytes: number, onLine: (line: string | undefined) => void): void {
  const pieces: Buffer[] = [];
  let size = 0; // added up: measuring the whole text at each piece would take as long as a peer likes
  const onData = (piece: Buffer) => {
    size += piece.length;
    const end = piece.indexOf(0x0a);
    if (end === -1 && size <= maxBytes) pieces.push(piece);
    else {
      socket.off('data', onData);
      onLine(size > maxBytes ? undefined : Buffer.concat([...pieces, piece.subarray(0, end)]).toString());
    }
  };
  socket.on('data', onData);
}
