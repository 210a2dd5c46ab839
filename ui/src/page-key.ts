/** Shared by all pages of this address, and unknown to other sites. */
export const pageKey: string = storedKey();

function storedKey(): string {
  try {
    return (localStorage['page-key'] ??= newKey()) as string;
  } catch {
    return newKey(); // the browser keeps nothing here: each page logs in for itself
  }
}

/** A random key that other pages and users can't guess. */
export function newKey(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
