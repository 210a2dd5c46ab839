import { expect, test } from 'vitest';
import { ReplayBuffer } from './replay-buffer.ts';

test.for([10, 700_000])('holds the newest %i bytes under their positions, however they come', (maxBytes) => {
  const buffer = new ReplayBuffer(maxBytes);
  const all = Buffer.from(Array.from({ length: 2_000_000 }, (_, index) => index ^ (index >> 8)));
  const sizes = [4, 4, 0, 4, 65_536, 1, 524_288, 524_287, 600_000];
  let end = 0;
  for (const size of sizes) {
    buffer.append(all.subarray(end, end + size));
    end += size;
    const head = Math.max(0, end - maxBytes);
    for (const position of [0, head + 3, end - 1, end, end + 8]) {
      const { bytes, effectiveSeq, tailSeq } = buffer.since(position);
      expect([effectiveSeq, tailSeq]).toEqual([Math.max(position, head), end]);
      expect(bytes.equals(all.subarray(effectiveSeq, end)), `${position} of ${end}`).toBe(true);
    }
  }
  expect(() => new ReplayBuffer(0)).toThrow(RangeError);
});
