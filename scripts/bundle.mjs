// Fills dist/ with the application, and .cache/ with what only development needs.
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { root } from './prepare.mjs';
import { packWorkflow } from './workflow-pack.mjs';

// Stay packages: they carry binaries or data, or are loaded only when needed.
const external = ['electron', 'playwright-core', 'koffi', '@lydell/node-pty', 'gpt-tokenizer', 'esbuild'];

const nodeProgram = {
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'cjs',
  external,
  logLevel: 'warning',
  absWorkingDir: root,
  charset: 'utf8',
};
const pageScript = { ...nodeProgram, platform: 'browser', target: 'chrome130', format: 'iife' };

function filesEndingWith(ending, folder = join(root, 'src')) {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && entry.name.endsWith(ending))
    .map(entry => join(entry.parentPath ?? entry.path, entry.name));
}

/** What the application says of its build. The number comes from whoever numbers builds. */
function buildFacts() {
  let commit = '';
  try {
    const options = { cwd: root, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] };
    commit = execFileSync('git', ['rev-parse', '--short', 'HEAD'], options).trim();
  } catch {
    // Not every copy of the sources is a repository, and not every machine has git.
  }
  const date = new Date().toISOString().slice(0, 10);
  return { commit, date, number: process.env.ORU_BUILD_NUMBER ?? '' };
}

export async function bundleApplication() {
  const { build } = await import('esbuild');
  const dist = join(root, 'dist');
  const page = join(dist, 'page');
  rmSync(dist, { recursive: true, force: true });
  mkdirSync(page, { recursive: true });
  // The packages above are ES modules; what we build for Node is not.
  writeFileSync(join(dist, 'package.json'), '{ "type": "commonjs" }\n');
  cpSync(join(root, 'src/renderer/page.html'), join(page, 'page.html'));

  const workers = filesEndingWith('.worker.ts').map(file => ({ in: file, out: basename(file, '.ts') }));
  await Promise.all([
    packWorkflow(bundleTool, dist),
    build({
      ...nodeProgram,
      define: { oruBuild: JSON.stringify(buildFacts()) },
      entryPoints: [
        { in: 'src/main/main.ts', out: 'main' },
        { in: 'src/engine/main.ts', out: 'engine' },
        ...workers,
      ],
      outdir: dist,
    }),
    build({ ...pageScript, entryPoints: { bridge: 'src/main/bridge/bridge.ts' }, outdir: dist }),
    build({
      ...pageScript,
      entryPoints: { page: 'src/renderer/page.ts', images: 'src/renderer/images/worker.ts' },
      outdir: page,
    }),
    build({
      ...pageScript,
      entryPoints: { page: 'src/renderer/styles/page.css' },
      outdir: page,
      loader: { '.woff2': 'file', '.svg': 'dataurl' },
    }),
  ]);
}

/** Bundles one program of the practice folder and gives the file to run or import. */
export async function bundleTool(source, folder) {
  const { build } = await import('esbuild');
  const outfile = join(folder, `${basename(source, '.ts')}.cjs`);
  await build({ ...nodeProgram, entryPoints: [source], outfile });
  return outfile;
}
