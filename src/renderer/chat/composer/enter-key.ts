export type EnterKey = {
  key: string;
  shift: boolean;
  alt: boolean;
  ctrl: boolean;
  composing: boolean;
  canSend: boolean;
};

/** What a key means for the prompt box as far as Enter is concerned. */
export function enterKeyAction(key: EnterKey): 'passThrough' | 'newLine' | 'sendNow' | 'send' {
  if (key.key !== 'Enter' || key.composing) return 'passThrough';
  if (key.shift || key.alt) return 'newLine';
  if (key.ctrl) return 'sendNow';
  return key.canSend ? 'send' : 'passThrough';
}
