/*
 * Seals a message for up to 64 devices and opens it on one of them. seal encrypts title and body
 * under one content key, wraps that key for each device with HPKE, and signs the header with the
 * digests of both parts. open takes the reverse path and unwraps the key only after the signature
 * holds. The header comes from the caller on both sides and is bound into the encryption and the
 * signature, so both must build it with the same values.
 */
import { createHash, generateKeyPairSync, type KeyObject, randomBytes, sign, verify } from 'node:crypto';
import { isRecord } from '../../../shared/checks.ts';
import { plainName } from '../../../shared/text/names.ts';
import { fromBase64Url, toBase64Url } from './base64url.ts';
import { keyBytes, nonceBytes, openBytes, sealBytes } from './cipher.ts';
import { type E2eHeader, headerBytes } from './header.ts';
import { hpkeOpen, hpkeSeal } from './hpke.ts';
import { labelled } from './labels.ts';
import { type E2ePublicKeys, e2eSuite } from './public-keys.ts';
import { privateKeyOf, publicBytes, publicKeyOf } from './raw-keys.ts';

/** What stands in the place of a message's title, text and links. */
export type E2eEnvelope = {
  /**
   * Goes into the labels of every step, so a part made under one version does not open under
   * another.
   */
  v: number;
  suite: string;
  sender_device: string;
  sent_at: string;
  title_ct: string;
  /** Lists of messages leave it out. */
  ct?: string;
  /**
   * The digest of the encrypted body with its nonce and tag, not of the readable one.
   */
  ct_sha256: string;
  /**
   * One entry for each device: enc is the public half of the HPKE exchange, wrapped_key the
   * content key sealed for that device.
   */
  recipients: { device_id: string; enc: string; wrapped_key: string }[];
  sig: string;
};

/** A device that a message is for. */
export type Recipient = { id: string; kemPublic: string };

/** Instead of random values, so that an envelope can be made again byte for byte. */
export type FixedValues = {
  contentKey: Uint8Array;
  titleNonce: Uint8Array;
  bodyNonce: Uint8Array;
  /**
   * Called once for each device, after duplicates are merged.
   */
  ephemeral: (deviceId: string) => KeyObject;
};

const mostRecipients = 64;
/**
 * Counted in UTF-8 bytes, so a Korean title reaches it after 266 syllables.
 */
const mostTitleBytes = 800;
const mostBodyBytes = 131_072;
const digestBytes = 32;
const rawKeyBytes = 32;
/** A nonce and a tag: less is no encrypted part. */
const fewestPartBytes = 28;

const sha256 = (bytes: Uint8Array): Buffer => createHash('sha256').update(bytes).digest();

/**
 * Each seal needs new values: the same content key and nonce over another text would lay the same
 * stream over both.
 */
export const randomValues = (): FixedValues => ({
  contentKey: randomBytes(keyBytes),
  titleNonce: randomBytes(nonceBytes),
  bodyNonce: randomBytes(nonceBytes),
  ephemeral: () => generateKeyPairSync('x25519').privateKey,
});

/** The private keys of this device: they write to other devices, and open what those have written. */
export class E2eDeviceKeys {
  readonly device: string;
  readonly public: E2ePublicKeys;
  /**
   * The X25519 key unwraps content keys, and the Ed25519 key signs; neither can do the other's
   * work.
   */
  private readonly kemKey: KeyObject;
  private readonly signKey: KeyObject;

  private constructor(device: string, kemKey: KeyObject, signKey: KeyObject) {
    this.device = device;
    this.kemKey = kemKey;
    this.signKey = signKey;
    // Derived from the private keys, so the published half cannot disagree with them.
    this.public = {
      suite: e2eSuite,
      kem_public: toBase64Url(publicBytes(kemKey)),
      sign_public: toBase64Url(publicBytes(signKey)),
    };
  }

  /** Reads the text in which the host keeps the keys. */
  static parse(device: string, record: string): E2eDeviceKeys {
    // Stays undefined when the text is no JSON, and the check below then refuses it. The parser's
    // own error, which may quote the text, does not get out.
    let keys: unknown;
    try {
      keys = JSON.parse(record);
    } catch {
      // Told below.
    }
    if (!isRecord(keys) || keys.suite !== e2eSuite) throw new Error('e2e: the key is not an oru-e2e-1 key');
    const [kem, seed] = [keys.kem_private, keys.sign_seed].map(value => fromBase64Url(value, 'key'));
    // Both are raw keys of 32 bytes; the length is checked before either is turned into a key
    // object.
    if (kem!.length !== rawKeyBytes || seed!.length !== rawKeyBytes) throw new Error('e2e: bad key');
    return new E2eDeviceKeys(device, privateKeyOf('x25519', kem!), privateKeyOf('ed25519', seed!));
  }

  seal(
    header: E2eHeader,
    title: string,
    body: Uint8Array,
    recipients: readonly Recipient[],
    values = randomValues(),
  ): E2eEnvelope {
    // Of two recipients with one id, the later key wins and the device counts once.
    const devices = new Map(recipients.map(recipient => [recipient.id, recipient]));
    const titleBytes = Buffer.from(title);
    const { size } = devices;
    const fail = (problem: string) => new Error(`e2e: ${problem}`);
    if (size < 1 || size > mostRecipients) throw fail(`${size} receiving devices (1 to ${mostRecipients})`);
    if (titleBytes.length < 1 || titleBytes.length > mostTitleBytes) {
      throw fail(`title of ${titleBytes.length} bytes (1 to ${mostTitleBytes})`);
    }
    // The limit is on the readable bytes. An empty body is allowed, unlike an empty title.
    if (body.length > mostBodyBytes) throw fail(`body part of ${body.length} bytes (128 KiB at most)`);

    const { contentKey, titleNonce, bodyNonce } = values;
    const bound = headerBytes(header);
    // A part is 12 bytes of nonce, the encrypted text and 16 bytes of tag, so an empty body still
    // makes 28 bytes. The purpose in the label keeps a title from opening as a body, though both
    // have the same content key.
    const part = (purpose: 'title' | 'body', nonce: Uint8Array, plain: Uint8Array) =>
      Buffer.concat([nonce, sealBytes(contentKey, nonce, plain, labelled(header.v, purpose, bound))]);
    const titlePart = part('title', titleNonce, titleBytes);
    const bodyPart = part('body', bodyNonce, body);
    const bodyDigest = sha256(bodyPart);
    return {
      v: header.v,
      suite: e2eSuite,
      sender_device: header.senderDevice,
      sent_at: header.sentAt,
      title_ct: toBase64Url(titlePart),
      ct: toBase64Url(bodyPart),
      ct_sha256: toBase64Url(bodyDigest),
      recipients: [...devices.values()].map(({ id, kemPublic }) => {
        // One unreadable key fails the whole send, and the error names its device, whichever step
        // threw.
        try {
          const info = labelled(header.v, 'info');
          const receiver = fromBase64Url(kemPublic, 'key');
          const { enc, sealed } = hpkeSeal(
            receiver,
            values.ephemeral(id),
            info,
            wrapInfo(header, id),
            contentKey,
          );
          return { device_id: id, enc: toBase64Url(enc), wrapped_key: toBase64Url(sealed) };
        } catch {
          throw fail(`device ${id} key does not read`);
        }
      }),
      sig: toBase64Url(sign(null, signedBytes(header, titlePart, bodyDigest), this.signKey)),
    };
  }

  /** Checks who has written an envelope, and opens it. Without its body there is only a title. */
  open(
    envelope: E2eEnvelope,
    header: E2eHeader,
    sender: E2ePublicKeys,
  ): { title: string; body: Buffer | null } {
    const fail = (problem: string) => new Error(`e2e: ${problem}`);
    const { v, suite } = envelope;
    // The version must be a known one and also the header's, since the labels below are built from
    // the header's.
    if ((v !== 1 && v !== 2) || v !== header.v || suite !== e2eSuite || sender.suite !== e2eSuite) {
      throw fail(`unknown suite "${plainName(String(suite))}"`);
    }
    if (envelope.sender_device !== header.senderDevice || envelope.sent_at !== header.sentAt) {
      throw fail('sender or time does not match the message');
    }
    const titlePart = fromBase64Url(envelope.title_ct, 'title_ct');
    const bodyDigest = fromBase64Url(envelope.ct_sha256, 'ct_sha256');
    if (bodyDigest.length !== digestBytes) throw fail('bad ct_sha256');
    // A missing or empty ct means a listing, not a fault: the body comes back as null.
    const bodyPart = envelope.ct ? fromBase64Url(envelope.ct, 'ct') : null;
    // The signature covers only the digest, so this comparison is what ties the body to the
    // signer.
    if (bodyPart && !sha256(bodyPart).equals(bodyDigest)) throw fail('ct does not match ct_sha256');

    const signer = fromBase64Url(sender.sign_public, 'sender signing key');
    if (signer.length !== rawKeyBytes) throw fail('bad sender signing key');
    const signature = fromBase64Url(envelope.sig, 'sig');
    // Has to come before any decryption: a content key can be wrapped by whoever knows the
    // device's public key, and only the signature tells who wrote.
    if (!isSigned(signedBytes(header, titlePart, bodyDigest), signer, signature)) {
      throw fail('signature check failed');
    }
    const contentKey = this.contentKey(envelope, header);
    const part = (purpose: 'title' | 'body', bytes: Buffer) => {
      // A part of exactly 28 bytes passes and holds an empty text.
      if (bytes.length < fewestPartBytes) throw fail(`${purpose} too short`);
      const [nonce, sealed] = [bytes.subarray(0, nonceBytes), bytes.subarray(nonceBytes)];
      try {
        return openBytes(contentKey, nonce, sealed, labelled(header.v, purpose, headerBytes(header)));
      } catch {
        throw fail(`the ${purpose} does not open`);
      }
    };
    return { title: part('title', titlePart).toString('utf8'), body: bodyPart && part('body', bodyPart) };
  }

  private contentKey({ recipients }: E2eEnvelope, header: E2eHeader): Buffer {
    // Only the entry for this device is tried; an entry for another id would fail, as wrapInfo
    // holds the id.
    const own = recipients.find(({ device_id }) => device_id === this.device);
    if (!own) throw new Error('e2e: the message is not encrypted for this device');
    try {
      const [enc, sealed] = [fromBase64Url(own.enc, 'enc'), fromBase64Url(own.wrapped_key, 'wrapped_key')];
      const key = hpkeOpen(
        enc,
        this.kemKey,
        labelled(header.v, 'info'),
        wrapInfo(header, this.device),
        sealed,
      );
      // A key of another length falls through to the same error as a failed unwrapping.
      if (key.length === keyBytes) return key;
    } catch {
      // Told below.
    }
    throw new Error('e2e: the content key does not open');
  }
}

/** Binds the content key to its message and to the device it is for. */
const wrapInfo = ({ senderDevice, kind, to, replyTo, sentAt, v }: E2eHeader, device: string): Buffer =>
  labelled(v, 'wrap', Buffer.from([senderDevice, device, kind, to, replyTo, sentAt].join('\0')));

/** Covers the body by its digest, so that a list without bodies can be checked, too. */
const signedBytes = (header: E2eHeader, titlePart: Uint8Array, bodyDigest: Uint8Array): Buffer =>
  Buffer.concat([
    labelled(header.v, 'sig', headerBytes(header)),
    Buffer.from([0]),
    sha256(titlePart),
    bodyDigest,
  ]);

/**
 * verify returns false for a wrong signature but may throw on a key it cannot read; the caller
 * gets false for both.
 */
function isSigned(bytes: Uint8Array, signer: Uint8Array, signature: Uint8Array): boolean {
  try {
    return verify(null, bytes, publicKeyOf('ed25519', signer), signature);
  } catch {
    return false;
  }
}
