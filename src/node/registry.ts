import { bindOnce } from './foreign-functions.ts';

const roots = { user: 0x8000_0001 | 0, machine: 0x8000_0002 | 0 };
const textOnly = 2;
/** No variable of Windows is longer. */
const maxBytes = 65_536;

const registry = bindOnce(koffi => ({
  RegGetValueW: koffi
    .load('advapi32.dll')
    .func('RegGetValueW', 'int32_t', [
      'intptr_t',
      'str16',
      'str16',
      'uint32_t',
      'void *',
      'void *',
      koffi.inout(koffi.pointer('uint32_t')),
    ]),
}));

/** A text in the registry of Windows, with the variables in it filled in. Null where there is none. */
export function registryText(root: keyof typeof roots, key: string, name: string): string | null {
  const text = Buffer.alloc(maxBytes);
  const size = [maxBytes];
  if (registry().RegGetValueW(roots[root], key, name, textOnly, null, text, size) !== 0) return null;
  return text.toString('utf16le', 0, size[0]).replace(/\0+$/, '');
}
