import { createRequire } from 'node:module';

const load = createRequire(__filename);

/** Functions of the operating system's libraries. Loaded on first use: only Windows needs them. */
export const foreignFunctions = () => load('koffi') as typeof import('koffi');
