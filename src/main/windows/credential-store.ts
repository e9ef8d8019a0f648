import { bindOnce } from '../../node/foreign-functions.ts';
import type { SecretStore } from '../secret-store.ts';

const generic = 1;
const localMachine = 2;
const notFound = 1_168;
/** Bytes of one credential. */
const maxSize = 2_560;

const credentials = bindOnce(koffi => {
  const fields = {
    Flags: 'uint32_t',
    Type: 'uint32_t',
    TargetName: 'str16',
    Comment: 'str16',
    LastWritten: koffi.struct({ Low: 'uint32_t', High: 'uint32_t' }),
    CredentialBlobSize: 'uint32_t',
    CredentialBlob: 'void *',
    Persist: 'uint32_t',
    AttributeCount: 'uint32_t',
    Attributes: 'void *',
    TargetAlias: 'str16',
    UserName: 'str16',
  };
  const record = koffi.struct(fields);
  const pointer = koffi.pointer(record);
  const advapi32 = koffi.load('advapi32.dll');
  const kernel32 = koffi.load('kernel32.dll');
  return {
    record,
    decode: koffi.decode,
    CredReadW: advapi32.func('CredReadW', 'int32_t', [
      'str16',
      'uint32_t',
      'uint32_t',
      koffi.out(koffi.pointer('void *')),
    ]),
    CredWriteW: advapi32.func('CredWriteW', 'int32_t', [pointer, 'uint32_t']),
    CredDeleteW: advapi32.func('CredDeleteW', 'int32_t', ['str16', 'uint32_t', 'uint32_t']),
    CredFree: advapi32.func('CredFree', 'void', ['void *']),
    GetLastError: kernel32.func('GetLastError', 'uint32_t', []),
  };
});

/** Keeps each secret as a credential of the current Windows user, listed in the Credential Manager. */
export class CredentialStore implements SecretStore {
  get(name: string): string | null {
    const api = credentials();
    const found = [null];
    if (!api.CredReadW(targetOf(name), generic, 0, found)) {
      const code = api.GetLastError();
      if (code === notFound) return null;
      throw new Error(`CredReadW failed: ${code}`);
    }
    try {
      const { CredentialBlob: blob, CredentialBlobSize: size } = api.decode(found[0], api.record);
      if (blob === null || size === 0) return null;
      return Buffer.from(api.decode(blob, 'uint8_t', size)).toString('utf8') || null;
    } finally {
      api.CredFree(found[0]);
    }
  }

  set(name: string, value: string): void {
    const api = credentials();
    const blob = Buffer.from(value, 'utf8');
    if (blob.length > maxSize) {
      throw new Error(
        `Windows 자격 증명 관리자는 키 하나에 ${maxSize}바이트까지만 저장합니다. 이 키는 ${blob.length}바이트라서 저장하지 않았습니다.`,
      );
    }
    const record = {
      Flags: 0,
      Type: generic,
      TargetName: targetOf(name),
      Comment: 'oru-windows provider key',
      LastWritten: { Low: 0, High: 0 },
      CredentialBlobSize: blob.length,
      CredentialBlob: blob,
      Persist: localMachine,
      AttributeCount: 0,
      Attributes: null,
      TargetAlias: null,
      UserName: 'oru-windows',
    };
    if (!api.CredWriteW(record, 0)) throw new Error(`CredWriteW failed: ${api.GetLastError()}`);
  }

  delete(name: string): void {
    const api = credentials();
    if (api.CredDeleteW(targetOf(name), generic, 0)) return;
    const code = api.GetLastError();
    if (code !== notFound) throw new Error(`CredDeleteW failed: ${code}`);
  }
}

const targetOf = (name: string) => `oru-windows/${name}`;
