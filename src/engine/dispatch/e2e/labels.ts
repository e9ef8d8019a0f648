// Mixed into what is encrypted and signed. Other programs of the same user have to use exactly these.

export type EnvelopeVersion = 1 | 2;
export type Purpose = 'title' | 'body' | 'sig' | 'wrap' | 'info';

const prefix = 'oru-dispatch-e2e/';

/** Says what data is for, so that none can be taken for another. */
export function labelled(version: EnvelopeVersion, purpose: Purpose, data?: Uint8Array): Buffer {
  const label = Buffer.from(`${prefix}${version}/${purpose}`);
  return data ? Buffer.concat([label, Buffer.from([0]), data]) : label;
}
