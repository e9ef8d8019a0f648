export { type CiSetupReport, runSetupCi } from './setup.ts';
