import type { Service } from './services/services.ts';

export type PracticeModel = {
  id: string;
  title: string;
  /** Tokens a request may hold. */
  window: number;
  vision: boolean;
  /** A model that does not reason refuses every reasoning setting. */
  reasons: boolean;
  /** The public service that it is as strict as. */
  service?: Service;
};

export const maxOutputTokens = 64_000;

export const practiceModels: PracticeModel[] = [
  { id: 'practice-1', title: 'Practice 1', window: 200_000, vision: true, reasons: true },
  { id: 'practice-mini', title: 'Practice mini', window: 32_000, vision: false, reasons: false },
];
