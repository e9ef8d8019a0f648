/*
 * Compares the cipher and the key derivation with Node's own on random input, and opens one HPKE
 * message from fixed values. Random sizes and bytes differ from run to run, so a failure may not
 * come back with the next one.
 */
import { createCipheriv, hkdfSync, randomBytes, randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { openBytes, sealBytes } from './cipher.ts';
import { hkdfExpand, hkdfExtract, hpkeOpen } from './hpke.ts';
import { privateKeyOf } from './raw-keys.ts';

const hex = (text: string) => Buffer.from(text, 'hex');

test('the cipher agrees with another one on whatever it is given', () => {
  // The sizes lie on both sides of the 16-byte and 64-byte block edges, and 0 leaves nothing but
  // the tag.
  for (const length of [0, 1, 15, 16, 63, 64, 65, 1_000, randomInt(5_000)]) {
    const [key, nonce, plain, associated] = [32, 12, length, randomInt(40)].map(size => randomBytes(size));
    const cipher = createCipheriv('chacha20-poly1305', key!, nonce!, { authTagLength: 16 });
    cipher.setAAD(associated!, { plaintextLength: length });
    const expected = Buffer.concat([cipher.update(plain!), cipher.final(), cipher.getAuthTag()]);
    const sealed = sealBytes(key!, nonce!, plain!, associated!);
    expect(sealed).toEqual(expected);
    expect(openBytes(key!, nonce!, sealed, associated!)).toEqual(plain);
    // Flips one bit anywhere in the text or the tag. The tag's 16 bytes keep the range for
    // randomInt above zero even for an empty text.
    sealed[randomInt(sealed.length)]! ^= 1;
    expect(() => openBytes(key!, nonce!, sealed, associated!)).toThrow('invalid tag');
  }
});

test('keys are derived as everywhere', () => {
  // SHA-256 yields 32 bytes a step, so 100 bytes take four steps, the last cut to 4 bytes.
  for (const length of [1, 32, 100]) {
    const [secret, salt, info] = [32, 16, 20].map(size => randomBytes(size));
    const derived = hkdfExpand(hkdfExtract(salt!, secret!), info!, length);
    expect(derived).toEqual(Buffer.from(hkdfSync('sha256', secret!, salt!, info!, length)));
  }
});

test('a message sealed elsewhere opens', () => {
  const own = privateKeyOf('x25519', hex('8057991eef8f1f1af18f4a9491d16a1ce333f695d4db8e38da75975c4478e0fb'));
  const opened = hpkeOpen(
    hex('1afa08d3dec047a643885163f1180476fa7ddb54c6a8029ea33f95796bf2ac4a'),
    own,
    Buffer.from('Ode on a Grecian Urn'),
    Buffer.from('Count-0'),
    hex('1c5250d8034ec2b784ba2cfd69dbdb8af406cfe3ff938e131f0def8c8b60b4db21993c62ce81883d2dd1b51a28'),
  );
  expect(String(opened)).toBe('Beauty is truth, truth beauty');
});
