export { type ProtectReport, runSetupProtect } from './setup.ts';
