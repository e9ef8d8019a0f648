export type { BootstrapReport } from './report.ts';
export { type BootstrapRequest, runBootstrap } from './run.ts';
