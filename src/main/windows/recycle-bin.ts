import { bindOnce } from '../../node/foreign-functions.ts';

const remove = 3;
const silent = 0x4;
const noConfirmation = 0x10;
const allowUndo = 0x40;
const noErrorWindow = 0x400;
/** Windows asks before it deletes for good what no recycle bin takes. */
const warnOfLoss = 0x4000;

const fileOperation = bindOnce(koffi => {
  const order = koffi.struct({
    window: 'void *',
    operation: 'uint32_t',
    from: 'void *',
    to: 'void *',
    flags: 'uint16_t',
    aborted: 'int32_t',
    mappings: 'void *',
    title: 'void *',
  });
  const parameters = [koffi.inout(koffi.pointer(order))];
  return koffi.load('shell32.dll').func('SHFileOperationW', 'int32_t', parameters);
});

/** Fails for what stays where it is: in use, or without a recycle bin that would take it. */
export function moveToRecycleBin(path: string): Promise<void> {
  const order = {
    window: null,
    operation: remove,
    // A list, which ends with an empty text.
    from: Buffer.from(`${path}\0\0`, 'utf16le'),
    to: null,
    flags: silent | noConfirmation | allowUndo | noErrorWindow | warnOfLoss,
    aborted: 0,
    mappings: null,
    title: null,
  };
  return new Promise((resolve, reject) => {
    fileOperation().async(order, (error: Error | null, code: number) => {
      if (error) reject(error);
      else if (code !== 0 || order.aborted) reject(new Error(`Windows recycled nothing (${code})`));
      else resolve();
    });
  });
}
