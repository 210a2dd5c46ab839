// Any one answer may get lost, or be that of a proxy, before or after the broker has done what it was asked. What the ledger then tells of
// an order is true, or that nobody knows.
import type { PeerFault } from '@corvask/testing/faulty-peer.ts';
import type { GatewayFault } from '@corvask/testing/ibkr-gateway.ts';
import { expect, test } from 'vitest';
import { openAtAlpaca } from './alpaca/alpaca-account-fixture.ts';
import { openAtOkx } from './ccxt/okx-account-fixture.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

type Act = PeerFault['act'] | GatewayFault['act'];
/**
 * With `before`, the broker has not done what was asked. With `after` it has, and just the answer
 * is lost or foreign.
 */
interface Fault {
  act: Act;
  when: 'before' | 'after';
}

const acts: PeerFault['act'][] = [
  { text: '{}' },
  { text: 'null' },
  { text: '{"error":"upstream"}' },
  { text: '{"code":403,"message":"Forbidden"}', status: 403 },
  401,
  404,
  429,
  502,
  'drop',
];

const gatewayActs: GatewayFault['act'][] = ['drop', 'silence', { code: 321, message: 'Error validating request' }];

const atOkx = async () => {
  const opened = await openAtOkx();
  const { requests, fail, orders } = opened.okx;
  // The pattern fits any request that has a name, since `pushWith` picks the moment by counting.
  const strike = (fault: Fault) => fail({ ...(fault as PeerFault), request: /./ });
  return { ...opened, venue: { requests, strike, states: () => orders.map(({ state }) => state) } };
};
const atAlpaca = async () => {
  const opened = await openAtAlpaca();
  const { requests, fail, orders } = opened.alpaca;
  const strike = (fault: Fault) => fail({ ...(fault as PeerFault), request: /./ });
  return { ...opened, venue: { requests, strike, states: () => orders.map(({ status }) => status) } };
};
const atGateway = async () => {
  const opened = await openAtGateway();
  const { requests, fail, orders } = opened.gateway;
  // Here the fault needs the name of the request it is for, so `pushWith` hands over the one that
  // is just being noted.
  const strike = (fault: Fault, request: string) => fail({ ...(fault as GatewayFault), request });
  // Lower case lets `isCancelled` compare these states with those of the other venues.
  return { ...opened, venue: { requests, strike, states: () => orders.map(({ status }) => status.toLowerCase()) } };
};

type Open = typeof atOkx | typeof atAlpaca | typeof atGateway;
const limit = { action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90', tif: 'GTC' } as const;
const market = { action: 'BUY', orderType: 'MKT', totalQuantity: '1' } as const;

/** Gives what the ledger tells, and the states of the orders that are truly there. */
async function pushWith(open: Open, nerithId: string, what: 'limit' | 'market' | 'cancellation', fault: Fault, struck: number) {
  // A new account for each fault, so an order left by one run can't be counted in the next.
  await using opened = await open();
  const { account, push, venue } = opened;
  account.stagePlaceOrder({ nerithId, ...(what === 'market' ? market : limit) });
  // The order to cancel is pushed before the requests are counted, so no fault touches it.
  if (what === 'cancellation') account.stageCancelOrder({ orderId: (await push()).submitted[0]?.orderId ?? '' });
  // With 7 requests noted so far and `struck` at 2, this is 9: the third request of the coming
  // push is hit.
  const wanted = venue.requests.length + struck;
  const note = venue.requests.push.bind(venue.requests);
  let isStruck = false;
  // The fault is set just before the request is noted, while the count still equals `wanted`. A
  // push with fewer requests never gets there, and `isStruck` stays false.
  venue.requests.push = (...names) => {
    if (venue.requests.length === wanted) {
      isStruck = true;
      venue.strike(fault, names[0] ?? '');
    }
    return note(...names);
  };
  const { submitted, rejected } = await push();
  return { isStruck, status: [...submitted, ...rejected][0]?.status, states: venue.states() };
}

/**
 * Compares the beginning alone, so both "canceled" and "cancelled" count.
 */
const isCancelled = (state: string | undefined) => state?.startsWith('cancel') === true;

test.for([
  ['OKX', atOkx, 'okx|SOL/USDT', acts],
  ['Alpaca', atAlpaca, 'alpaca|AAPL', acts],
  ['the gateway', atGateway, 'ibkr|265598', gatewayActs],
] as const)('at %s', async ([, open, nerithId, faults]) => {
  for (const what of ['limit', 'market', 'cancellation'] as const) {
    for (const act of faults) {
      for (const when of ['before', 'after'] as const) {
        // There is no upper bound: a push with three requests is struck at 0, 1 and 2, and the run
        // with 3 finds nothing to strike and ends the loop.
        for (let struck = 0; ; struck += 1) {
          const { isStruck, status, states } = await pushWith(open, nerithId, what, { act, when }, struck);
          if (!isStruck) break;
          const told = { what, act, when, struck, status, states };
          // Checked before `unknown` is let through, because not knowing is no excuse for sending
          // an order twice.
          expect(states.length, JSON.stringify(told)).toBeLessThanOrEqual(1);
          if (status === 'unknown') continue;
          // A cancellation is told truly when ledger and broker both have it as cancelled, or
          // neither has. An order is told truly when it is rejected exactly if the broker has
          // none.
          const isTrue =
            what === 'cancellation' ? isCancelled(status) === isCancelled(states[0]) : (status === 'rejected') === (states.length === 0);
          expect(isTrue, JSON.stringify(told)).toBe(true);
        }
      }
    }
  }
});
