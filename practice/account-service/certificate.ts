/*
 * Builds a self-signed certificate by hand, since node:crypto can make keys and signatures but no
 * certificates. Small helpers wrap bytes as DER values and nest into each other from the inside
 * out. `makeCertificate` assembles the content, signs exactly those bytes with the new private
 * key, and returns key and certificate as PEM text.
 */
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';

export type Certificate = { key: string; cert: string };

const ecdsaWithSha256 = '2a8648ce3d040302';
const commonName = '550403';
const subjectAltName = '551d11';
const basicConstraints = '551d13';

const hex = (digits: string) => Buffer.from(digits, 'hex');

/** One value in DER: tag, length, content. */
function der(tag: number, ...content: Uint8Array[]): Buffer {
  const body = Buffer.concat(content);
  const { length } = body;
  // Below 128 the length is its own byte; above, a first byte tells how many follow. So 200
  // becomes 0x81, 200 and 300 becomes 0x82, 1, 44. Two bytes reach up to 65535.
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), body]);
}
const sequence = (...content: Uint8Array[]) => der(0x30, ...content);
const identifier = (digits: string) => der(0x06, hex(digits));
/**
 * Keeps twelve digits from year to second: 2025-06-18T10:20:30.123Z becomes 250618102030Z.
 */
const time = (ms: number) =>
  der(0x17, Buffer.from(`${new Date(ms).toISOString().replace(/\D/g, '').slice(2, 14)}Z`));

/** A new certificate for 127.0.0.1, for one year. Whoever is to trust it takes it as an authority. */
export function makeCertificate(): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const algorithm = sequence(identifier(ecdsaWithSha256));
  const name = sequence(
    der(0x31, sequence(identifier(commonName), der(0x0c, Buffer.from('practice account service')))),
  );
  // Validity starts a day back, so a clock that runs somewhat behind still accepts the
  // certificate.
  const day = 86_400_000;
  const extensions = sequence(
    sequence(identifier(basicConstraints), der(0x04, sequence(der(0x01, hex('ff'))))),
    sequence(identifier(subjectAltName), der(0x04, sequence(der(0x87, Buffer.from([127, 0, 0, 1]))))),
  );
  const content = sequence(
    der(0xa0, der(0x02, hex('02'))),
    // The first byte keeps the number above zero.
    der(0x02, hex('01'), randomBytes(15)),
    algorithm,
    name,
    sequence(time(Date.now() - day), time(Date.now() + 365 * day)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, extensions),
  );
  // The leading zero byte says that no bits of the last byte are unused.
  const signature = der(0x03, hex('00'), sign('sha256', content, privateKey));
  const lines = sequence(content, algorithm, signature)
    .toString('base64')
    .replace(/.{1,64}/g, '$&\n');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${lines}-----END CERTIFICATE-----\n`,
  };
}
