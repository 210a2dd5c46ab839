/** The whole body of an answer, unpacked; undefined when it has more bytes than that, and then the rest is not read. */
export async function bodyUpTo(maxBytes: number, response: { body: object | null }): Promise<Buffer<ArrayBuffer> | undefined> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.length;
    if (size > maxBytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
