// Certificates that tests make for themselves, so that no key lies in the repository and nothing has to be installed.
import { generateKeyPairSync, randomBytes, sign, type KeyObject } from 'node:crypto';

/** One value in the encoding of certificates. */
function der(tag: number, ...parts: (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : part)));
  const { length } = content;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}
const list = (...parts: Buffer[]) => der(0x30, ...parts);
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const ecdsaWithSha256 = list(objectId('2a8648ce3d040302'));
const nameOf = (text: string) => list(der(0x31, list(objectId('550403'), der(0x0c, text))));
const yes = der(0x01, Buffer.from([255]));

interface Signer {
  name: string;
  privateKey: KeyObject;
}

function certificate(name: string, publicKey: KeyObject, signer: Signer, extension: Buffer): string {
  const body = list(
    der(0xa0, der(0x02, Buffer.from([2]))),
    der(0x02, Buffer.from([1]), randomBytes(8)),
    ecdsaWithSha256,
    nameOf(signer.name),
    list(der(0x17, '200101000000Z'), der(0x17, '491231235959Z')),
    nameOf(name),
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, list(extension)),
  );
  const signature = sign('sha256', body, signer.privateKey);
  const whole = list(body, ecdsaWithSha256, der(0x03, Buffer.from([0]), signature));
  return `-----BEGIN CERTIFICATE-----\n${whole
    .toString('base64')
    .match(/.{1,64}/g)
    ?.join('\n')}\n-----END CERTIFICATE-----\n`;
}

const newKeys = () => generateKeyPairSync('ec', { namedCurve: 'P-256' });

/** An authority of its own: `cert` is what a client must trust, `issue` makes what a server needs to be a host. */
export function createAuthority() {
  const name = 'Test authority';
  const { privateKey, publicKey } = newKeys();
  const signer = { name, privateKey };
  return {
    cert: certificate(name, publicKey, signer, list(objectId('551d13'), yes, der(0x04, list(yes)))),
    issue(host: string) {
      const own = newKeys();
      const cert = certificate(host, own.publicKey, signer, list(objectId('551d11'), der(0x04, list(der(0x82, host)))));
      return { cert, key: own.privateKey.export({ type: 'pkcs8', format: 'pem' }) };
    },
  };
}
