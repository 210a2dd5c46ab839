// A make-believe exchange for tests of the real trading service. It keeps its books in files, so a test sees what was truly
// ordered whatever became of the service, and it fails on demand:
//
//   const venue = await installFileVenue(home.root);           // as the broker pack of that data home
//   await writeUTAsConfig(() => [venue.account('paper')], home.root);
//   venue.fail({ method: 'placeOrder', when: 'after', act: 'die' }); // the next order arrives, then the service is killed
//   ...
//   expect(venue.book().orders).toHaveLength(1);
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeJson } from '@corvask/base/json-file.ts';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { Decimal } from 'decimal.js';
import { utaConfigSchema } from '#src/core/accounts.ts';
import { brokerPackActivePath, brokerPackReleasesRoot } from '#src/services/broker-packs/pack-layout.ts';
import { changeBook, fill, hasHung, priceOf, readBook, readFaults, writeFaults, type VenueBook, type VenueFault } from './venue-book.ts';

export async function installFileVenue(home: string) {
  const directory = join(home, 'file-venue');
  await mkdir(directory, { recursive: true });
  await installPack(home);
  return {
    /** An account record that trades here; all accounts of one venue share its books. */
    account: (id: string) => utaConfigSchema.parse({ id, label: id, presetId: 'ccxt-custom', presetConfig: { exchange: directory } }),
    book: (): VenueBook => readBook(directory),
    setPrice: (symbol: string, price: string) => changeBook(directory, (book) => void (book.prices[symbol] = price)),
    setCurrency: (currency: string) => changeBook(directory, (book) => void (book.currency = currency)),
    setPositions: (positions: VenueBook['positions']) => changeBook(directory, (book) => void (book.positions = positions)),
    /** Fills a waiting order, or a part of it, at the current price. */
    fill: (orderId: string, quantity?: string) =>
      changeBook(directory, (book) => {
        const order = book.orders.find((candidate) => candidate.orderId === orderId && candidate.status === 'Submitted');
        if (order === undefined) throw new Error(`No waiting order ${orderId}`);
        fill(book, order, quantity ?? new Decimal(order.quantity).sub(order.filled).toString(), priceOf(book, order.symbol));
      }),
    fail: (fault: VenueFault) => writeFaults(directory, [...readFaults(directory), fault]),
    /** Whether such a call has ever hung. */
    hasHung: (method: string): boolean => hasHung(directory, method),
    /** Ends every fault; calls that hang go on. */
    heal: () => writeFaults(directory, []),
  };
}

async function installPack(home: string): Promise<void> {
  const release = join(brokerPackReleasesRoot('ccxt', home), '1.0.0');
  await mkdir(release, { recursive: true });
  const common = { schemaVersion: 1, engine: 'ccxt' };
  const time = '2030-01-01T00:00:00.000Z';
  const manifest = { ...common, apiVersion: 1, version: '1.0.0', entry: 'index.js', contentId: 'file-venue', installedAt: time };
  await writeJson(join(release, 'broker-pack.json'), manifest);
  await writeJson(join(release, 'package.json'), { name: '@corvask/uta-broker-ccxt', version: '1.0.0', type: 'module' });
  await writeFileAtomic(join(release, 'index.js'), `export * from ${JSON.stringify(import.meta.resolve('./broker-pack.ts'))};\n`);
  await writeJson(brokerPackActivePath('ccxt', home), { ...common, release: '1.0.0', activatedAt: time });
}
