/*
 * Pins down which contracts pass validation and how the refusals read. Each row of the table is
 * laid over a fresh Contract, so a field the row leaves out keeps the value that the class gives
 * it. The later tests go through buildContract, which throws all problems as one message and fills
 * in what the input lacks.
 */
import { Contract } from '@corvask/ibkr/contract.ts';
import { expect, test } from 'vitest';
import { buildContract, validateContract, type ContractInput } from './contract-validation.ts';

const stock = { symbol: 'AAPL', secType: 'STK', exchange: 'SMART', currency: 'USD' };
/**
 * Strike 0 must count as given, and "call" must pass because the right is compared in upper case.
 */
const option = { ...stock, secType: 'OPT', lastTradeDateOrContractMonth: '20260717', strike: 0, right: 'call', multiplier: '100' };

test.for<[string, Partial<ContractInput>, string[]]>([
  ['a stock', stock, []],
  ['an option with strike 0 and a right in lower case', option, []],
  ['nothing at all', {}, ['symbol is required', 'secType is required', 'exchange is required', 'currency is required']],
  [
    'an option without its terms',
    { ...stock, secType: 'OPT', currency: '', right: 'X' },
    ['currency is required', 'OPT requires lastTradeDateOrContractMonth', 'OPT requires strike', 'OPT requires multiplier'].concat(
      'OPT right must be C/P/CALL/PUT (got "X")',
    ),
  ],
  ['a future without its month', { ...stock, secType: 'FUT', multiplier: '50' }, ['FUT requires lastTradeDateOrContractMonth']],
])('%s is checked for everything it needs', ([, fields, errors]) => {
  // The order of the errors counts too: common fields first, then those of the type, then the
  // right.
  expect(validateContract(Object.assign(new Contract(), fields))).toEqual(errors.length === 0 ? { ok: true } : { ok: false, errors });
});

test('an unknown type is named together with the known ones', () => {
  expect(() => buildContract({ ...stock, secType: 'stk', currency: '' })).toThrow(
    /^Invalid contract: secType "stk" is not a known SecType \(allowed: STK, .*, CRYPTO_PERP\); currency is required$/,
  );
});

test('a built contract has its own symbol at the broker, unless one was given', () => {
  expect(buildContract(stock).localSymbol).toBe('AAPL');
  // An empty localSymbol is kept, since only an absent one is replaced by the symbol.
  expect(buildContract({ ...option, localSymbol: '' })).toMatchObject({ localSymbol: '', strike: 0, conId: 0, description: '' });
});
