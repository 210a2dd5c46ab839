// The memory of a make-believe exchange, in files, so that it outlives the process that trades on it.
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '@corvask/base/error-code.ts';
import { Decimal } from 'decimal.js';

export interface VenueOrder {
  orderId: string;
  symbol: string;
  action: 'BUY' | 'SELL' | '';
  orderType: string;
  quantity: string;
  price: string;
  status: 'Submitted' | 'Filled' | 'Cancelled';
  filled: string;
  avgPrice: string;
  /** What it was sent under. */
  clientId?: string;
}

export interface VenueBook {
  /** What the account counts in. */
  currency: string;
  cash: string;
  /** What things cost; 100 where nothing is said. */
  prices: Record<string, string>;
  /** Negative quantities are short. */
  positions: Record<string, { quantity: string; avgCost: string }>;
  orders: VenueOrder[];
}

export interface VenueFault {
  /** The broker call that meets it; "*" for every one. */
  method: string;
  /** "after": the exchange has done what was asked. Default "before". */
  when?: 'before' | 'after';
  /**
   * hang: no answer until healed; timeout and drop: the call fails, and drop ends the connection too; die: kill -9; stray: the
   * call goes well, but what it has started in the background fails later.
   */
  act: 'hang' | 'timeout' | 'drop' | 'die' | 'stray';
  /** Stays until healed instead of striking once. */
  lasting?: true;
}

const newBook: VenueBook = { currency: 'USD', cash: '100000', prices: {}, positions: {}, orders: [] };

function read<T>(directory: string, name: string, defaultValue: T): T {
  try {
    return JSON.parse(readFileSync(join(directory, name), 'utf8')) as T;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return structuredClone(defaultValue);
    throw error;
  }
}

function write(directory: string, name: string, value: unknown): void {
  const sibling = join(directory, `${name}.${process.pid}`);
  writeFileSync(sibling, JSON.stringify(value, null, 2));
  renameSync(sibling, join(directory, name));
}

export const readBook = (directory: string): VenueBook => read(directory, 'book.json', newBook);

export function changeBook<T>(directory: string, change: (book: VenueBook) => T): T {
  const book = readBook(directory);
  const result = change(book);
  write(directory, 'book.json', book);
  return result;
}

export const readFaults = (directory: string): VenueFault[] => read(directory, 'faults.json', []);
export const writeFaults = (directory: string, faults: VenueFault[]): void => write(directory, 'faults.json', faults);

const hangingFile = (method: string): string => `hanging-${method}.json`;
export const hasHung = (directory: string, method: string): boolean => read(directory, hangingFile(method), false);

/** Has this call fail as a test has ordered it, if it has. */
export async function applyFault(directory: string, method: string, when: 'before' | 'after', onDrop: (error: string) => void) {
  const waiting = () =>
    readFaults(directory).find((fault) => (fault.method === method || fault.method === '*') && (fault.when ?? 'before') === when);
  const fault = waiting();
  if (fault === undefined) return;
  if (fault.act === 'hang') {
    write(directory, hangingFile(method), true);
    while (waiting()?.act === 'hang') await pause(10, undefined, { ref: false });
    return;
  }
  if (!fault.lasting) {
    const struck = JSON.stringify(fault);
    writeFaults(
      directory,
      readFaults(directory).filter((other) => JSON.stringify(other) !== struck),
    );
  }
  if (fault.act === 'die') {
    process.kill(process.pid, 'SIGKILL');
    await new Promise(() => undefined);
  }
  if (fault.act === 'stray') {
    void Promise.reject(new Error('lost promise'));
    setTimeout(() => {
      throw new Error('lost socket');
    }, 0);
    return;
  }
  if (fault.act === 'timeout') throw Object.assign(new Error(`${method} timed out`), { code: 'ETIMEDOUT' });
  onDrop('connection reset by the exchange');
  throw Object.assign(new Error('connection reset by the exchange'), { code: 'ECONNRESET' });
}

export const priceOf = (book: VenueBook, symbol: string): string => book.prices[symbol] ?? '100';

export function fill(book: VenueBook, order: VenueOrder, quantity: string, price: string): void {
  const filled = new Decimal(order.filled).add(quantity);
  order.avgPrice = new Decimal(order.avgPrice).mul(order.filled).add(new Decimal(price).mul(quantity)).div(filled).toString();
  order.filled = filled.toString();
  if (filled.gte(order.quantity)) order.status = 'Filled';

  const change = new Decimal(quantity).mul(order.action === 'BUY' ? 1 : -1);
  const held = book.positions[order.symbol] ?? { quantity: '0', avgCost: '0' };
  const before = new Decimal(held.quantity);
  const next = before.add(change);
  let avgCost = held.avgCost;
  if (before.mul(change).gte(0)) avgCost = before.mul(avgCost).add(change.mul(price)).div(next).toString();
  else if (change.abs().gt(before.abs())) avgCost = price; // from long to short, or back
  if (next.isZero()) delete book.positions[order.symbol];
  else book.positions[order.symbol] = { quantity: next.toString(), avgCost };
  book.cash = new Decimal(book.cash).sub(change.mul(price)).toString();
}
