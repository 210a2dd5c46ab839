/** A sum of two numbers that cancel but for their last bits is 0, as in 0.1 + 0.2 - 0.3. */
function add(a: number, b: number): number {
  const sum = a + b;
  return Math.abs(sum) < Math.abs(a) * 2 ** -48 ? 0 : sum;
}

export const arithmetic = {
  '+': add,
  '-': (a: number, b: number) => add(a, -b),
  '*': (a: number, b: number) => a * b,
  '/': (a: number, b: number) => a / b,
};
