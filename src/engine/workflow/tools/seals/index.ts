export { buildSeal, isProjectId, projectIdFromPath, type SealTexts } from './build.ts';
export { previousLockDigest, type SealChange, sealChanges } from './changes.ts';
export { readSealFiles, writeSeal } from './write.ts';
