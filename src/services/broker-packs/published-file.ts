import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { pipeline } from 'node:stream/promises';
import { requestLoopback } from '@corvask/base/loopback-client.ts';

const maxRedirects = 10;

/**
 * Asks for a file over https, or over http on this machine; wherever it is redirected to, the same holds. The answer has
 * the bytes as they were published: nothing unpacks an archive on the way. `step` is what errors call the request.
 */
export async function getPublished(step: string, address: string, signal: AbortSignal): Promise<IncomingMessage> {
  let url = new URL(address);
  for (let redirects = 0; redirects <= maxRedirects; redirects += 1) {
    const answer = await request(url, signal);
    const { statusCode: status = 0, headers } = answer;
    if (status >= 200 && status <= 299) return answer;
    answer.destroy();
    if (status < 300 || status > 399 || headers.location === undefined) throw new Error(`${step} failed: HTTP ${status}`);
    url = new URL(headers.location, url);
  }
  throw new Error(`${step} failed: ${url.host} redirects too often`);
}

function request(url: URL, signal: AbortSignal): Promise<IncomingMessage> {
  if (url.protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname)) return requestLoopback(url, { signal });
  if (url.protocol !== 'https:') throw new Error(`Broker packs come over https only, not from ${url.protocol}//${url.host}`);
  return new Promise((resolve, reject) => {
    get(url, { signal }, resolve).on('error', reject);
  });
}

/** Writes a published archive to a new file and gives its SHA-256. Not a byte more than `size` is kept. */
export async function downloadArchive(address: string, path: string, size: number, timeoutMs: number): Promise<string> {
  const signal = AbortSignal.timeout(timeoutMs);
  const hash = createHash('sha256');
  let received = 0;
  const mismatch = () => new Error(`Broker-pack size mismatch: expected ${size}, got ${received}`);
  try {
    const answer = await getPublished('Broker-pack download', address, signal);
    if (Number(answer.headers['content-length'] ?? 0) > size + 1024) {
      answer.destroy();
      throw new Error('Broker-pack download is larger than published metadata');
    }
    const measure = async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        received += chunk.length;
        if (received > size) throw mismatch();
        hash.update(chunk);
        yield chunk;
      }
    };
    await pipeline(answer, measure, createWriteStream(path, { flags: 'wx' }));
  } catch (error) {
    throw signal.aborted ? new Error(`Broker-pack download took longer than ${timeoutMs / 1000} s`, { cause: error }) : error;
  }
  if (received !== size) throw mismatch();
  return hash.digest('hex');
}
