/*
 * Swaps one function of Node's file system for a version that fails on chosen paths and passes
 * others on to the real one. The whole process sees it until the returned function is called.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

type Fault = (path: string) => string | null;

/** Fails a function of the file system for some paths, with the code that `fault` gives. Gives the way back. */
export function withFault<
  K extends
    | 'fsyncSync'
    | 'lstat'
    | 'lstatSync'
    | 'openSync'
    | 'readFileSync'
    | 'realpathSync.native'
    | 'rmSync',
>(name: K, fault: Fault): () => void {
  const holder = name === 'lstat' ? fs.promises : name === 'realpathSync.native' ? fs.realpathSync : fs;
  const key = name.replace('realpathSync.', '');
  const functions = holder as unknown as { [key: string]: (path: string, ...more: unknown[]) => unknown };
  const real = functions[key]!;
  functions[key] = (path, ...more) => {
    const code = fault(String(path));
    if (code === null) return real(path, ...more);
    const error = Object.assign(new Error(`${code}: ${path}`), { code });
    // This one comes from `fs.promises`, whose callers expect a rejection.
    if (name === 'lstat') return Promise.reject(error);
    throw error;
  };
  // Without this, modules that import the function by name would keep the earlier one.
  syncBuiltinESMExports();
  return () => {
    functions[key] = real;
    syncBuiltinESMExports();
  };
}
