// Asks the supervisor of a home something at its control endpoint: one line of JSON is sent, one comes back.
import { randomUUID } from 'node:crypto';
import { connect } from 'node:net';
import { CodedError, errorCode } from '@corvask/base/error-code.ts';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { GUARDIAN_CONTROL_PROTOCOL, guardianControlEndpoints, isOwnEndpoint } from './control-endpoint.ts';
import { readLine } from './control-line.ts';

const MAX_RESPONSE_BYTES = 1_048_576;
const usualTimeoutMs = 2000;
/** The limit for the whole exchange, even while data still arrives. */
const exchangeLimitMs = 10_000;

/** Why there is no answer; a connection that fails keeps the system's own error. */
class ControlError extends CodedError {
  override name = 'ControlError';
}

interface ControlRequestOptions {
  /** Those at which the supervisor is looked for, one after the other. */
  endpoints?: string[];
  platform?: string;
  timeoutMs?: number | undefined;
}

export async function requestRuntimeControl(home: string, method: string, options: ControlRequestOptions = {}): Promise<unknown> {
  const { platform = process.platform, timeoutMs = usualTimeoutMs } = options;
  const [endpoint = '', ...others] = options.endpoints ?? guardianControlEndpoints(home, platform);
  const id = randomUUID();
  const request = `${JSON.stringify({ protocol: GUARDIAN_CONTROL_PROTOCOL, id, method, params: {} })}\n`;
  let line: string;
  try {
    if (platform !== 'win32' && !(await isOwnEndpoint(endpoint)))
      throw new ControlError('ENOENT', `No Guardian of this user is at ${endpoint}`);
    line = await requestLine(endpoint, request, timeoutMs);
  } catch (error) {
    if (others.length === 0 || !isUnavailableControlError(error)) throw error;
    return requestRuntimeControl(home, method, { ...options, endpoints: others });
  }
  const answer = jsonValue(line);
  if (answer === undefined) throw new ControlError('EINVALIDRESPONSE', 'Brivora Guardian returned invalid JSON');
  if (!isRecord(answer) || answer['protocol'] !== GUARDIAN_CONTROL_PROTOCOL || answer['id'] !== id) {
    throw new ControlError('EINCOMPATIBLE', 'Brivora Guardian control protocol is incompatible');
  }
  if (answer['ok'] === true) return answer['result'];
  const { code, message } = membersOf(answer['error']);
  throw new ControlError(
    typeof code === 'string' ? code : 'ECONTROL',
    typeof message === 'string' ? message : 'Brivora Guardian control request failed',
  );
}

/** Sends one line and gives the first that comes back. Whatever happens first decides, and ends the connection. */
function requestLine(endpoint: string, request: string, timeoutMs: number): Promise<string> {
  return new Promise((done, failed) => {
    const socket = connect(endpoint, () => socket.write(request));
    const settle = (act: () => void) => {
      clearTimeout(limit);
      socket.destroy();
      act();
    };
    const fail = (code: string, message: string) => settle(() => failed(new ControlError(code, message)));
    const timeOut = () => fail('ETIMEDOUT', `Timed out waiting for Brivora Guardian at ${endpoint}`);
    const limit = setTimeout(timeOut, exchangeLimitMs);
    socket.setTimeout(timeoutMs, timeOut);
    socket.on('error', (error) => settle(() => failed(error)));
    socket.on('end', () => fail('EUNEXPECTEDEND', 'Brivora Guardian closed the control connection without a response'));
    readLine(socket, MAX_RESPONSE_BYTES, (line) => {
      if (line === undefined) fail('ERESPONSETOOLARGE', 'Brivora Guardian control response is too large');
      else settle(() => done(line));
    });
  });
}

/** Whether no process listens at the endpoint. */
export const isUnavailableControlError = (error: unknown): boolean =>
  ['ENOENT', 'ECONNREFUSED', 'ENOTSOCK', 'EPIPE'].includes(errorCode(error) ?? '');
