// Certificates that tests make for themselves, so that no key lies in the repository and nothing has to be installed.
import { generateKeyPairSync, randomBytes, sign, type KeyObject } from 'node:crypto';

/** One value in the encoding of certificates. */
function derValue(tag: number, ...parts: (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : part)));
  const { length } = content;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}
const derSequence = (...parts: Buffer[]) => derValue(0x30, ...parts);
const objectId = (hex: string) => derValue(0x06, Buffer.from(hex, 'hex'));
const ecdsaWithSha256 = derSequence(objectId('2a8648ce3d040302'));
const derName = (text: string) => derSequence(derValue(0x31, derSequence(objectId('550403'), derValue(0x0c, text))));
const derTrue = derValue(0x01, Buffer.from([255]));

interface Signer {
  name: string;
  privateKey: KeyObject;
}

function certificate(name: string, publicKey: KeyObject, signer: Signer, extension: Buffer): string {
  const body = derSequence(
    derValue(0xa0, derValue(0x02, Buffer.from([2]))),
    derValue(0x02, Buffer.from([1]), randomBytes(8)),
    ecdsaWithSha256,
    derName(signer.name),
    derSequence(derValue(0x17, '200101000000Z'), derValue(0x17, '491231235959Z')),
    derName(name),
    publicKey.export({ type: 'spki', format: 'der' }),
    derValue(0xa3, derSequence(extension)),
  );
  const signature = sign('sha256', body, signer.privateKey);
  const whole = derSequence(body, ecdsaWithSha256, derValue(0x03, Buffer.from([0]), signature));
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
    cert: certificate(name, publicKey, signer, derSequence(objectId('551d13'), derTrue, derValue(0x04, derSequence(derTrue)))),
    issue(host: string) {
      const own = newKeys();
      const cert = certificate(
        host,
        own.publicKey,
        signer,
        derSequence(objectId('551d11'), derValue(0x04, derSequence(derValue(0x82, host)))),
      );
      return { cert, key: own.privateKey.export({ type: 'pkcs8', format: 'pem' }) };
    },
  };
}
