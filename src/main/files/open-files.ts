/*
 * Gives the page its `open…` answers. Each works out a path from the data folder or from a folder
 * that the page names, creates what may be missing where that makes sense, and hands the path to
 * the shell. Text files fall back to Notepad if the shell reports a problem. Opening the settings
 * also sets a flag, which the host reads through `settingsMayHaveChanged` when the window gets the
 * focus.
 */
import { lstatSync, mkdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { autoMemoryDir } from '../../node/memory-folder.ts';
import { localConfigPath, projectConfigPath, settingsFile } from '../../node/settings/paths.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { openInNotepad } from '../windows/notepad.ts';

/**
 * Picks the page's questions by the start of their names, so a new one that begins with `open` has
 * to be answered here before this compiles.
 */
type Opener = Extract<keyof PageAnswers, `open${string}`>;

export type OpenFiles = {
  answers: PageAnswers<Opener>;
  /** True once after the user has opened their settings: whatever they say may be different now. */
  settingsMayHaveChanged(): boolean;
};

const emptySettings = '{\n  "mcp_servers": []\n}\n';
const emptyInstructions = '# 모든 세션에 주는 지침\n';

/** Opens the application's own files and folders in the programs that the user has for them. */
export function openFiles({ shell, dataDir, managedFile, log }: HostDeps): OpenFiles {
  let settingsOpened = false;

  // The shell reports a problem as text, and an empty result means that the path was opened.
  // `ifNothingOpensIt` runs only after a problem, once it is logged.
  async function open(path: string, ifNothingOpensIt = (_path: string) => {}) {
    const problem = await shell.openPath(path);
    if (!problem) return;
    log('not opened', basename(path), problem);
    ifNothingOpensIt(path);
  }

  const openText = (file: string) => open(file, openInNotepad);

  // A file that cannot be created is logged and not opened. One that exists already counts as
  // created, and is opened with its own content.
  async function openOrCreate(file: string, text: string) {
    if (attempt(`${basename(file)} create failed`, () => createFile(file, text))) await openText(file);
  }

  async function openFolder(folder: string, what: string) {
    if (attempt(`${what} create failed`, () => mkdirSync(folder, { recursive: true }))) await open(folder);
  }

  function attempt(failure: string, create: () => void): boolean {
    try {
      create();
      return true;
    } catch (error) {
      log(failure, error);
      return false;
    }
  }

  function openSettings() {
    // Set before the opening is tried, so a failed one counts too. That costs no more than a
    // needless reconnect.
    settingsOpened = true;
    return openOrCreate(settingsFile(dataDir), emptySettings);
  }

  const layerFiles = {
    managed: () => managedFile,
    project: projectConfigPath,
    local: localConfigPath,
  };

  return {
    settingsMayHaveChanged() {
      // Reading clears the flag: however often the settings were opened since the last call, one
      // call gives true and the next false.
      const opened = settingsOpened;
      settingsOpened = false;
      return opened;
    },
    answers: {
      openSettingsFile: openSettings,
      openInstructions: () => openOrCreate(join(dataDir, 'ORU.md'), emptyInstructions),
      async openLayerFile(layer, folder) {
        if (layer === 'user') return openSettings();
        const known = typeof folder === 'string' && folder.length < 4_096 && isAbsolute(folder);
        // The managed file belongs to no folder, so it alone goes on without a valid one. For the
        // other layers a relative path such as `work` ends here.
        if (layer !== 'managed' && !known) return;
        const file = layerFiles[layer](known ? folder : '');
        // Nothing is created for a layer. `lstatSync` does not follow links, so a missing file, a
        // folder and a link are all left unopened.
        if (lstatSync(file, { throwIfNoEntry: false })?.isFile()) await openText(file);
      },
      openDataFolder: () => open(dataDir),
      async openMemoryFolder(folder) {
        if (isAbsolute(folder)) await openFolder(autoMemoryDir(dataDir, folder), 'memory folder');
      },
      async openAgentsFolder(folder) {
        if (folder !== null && !isAbsolute(folder)) return;
        // Null means the user's own agents, in `agents` of the data folder. With `/work` it is
        // `/work/.oru/agents`.
        await openFolder(join(folder === null ? dataDir : join(folder, '.oru'), 'agents'), 'agents folder');
      },
      async openWebLicenses() {
        const file = join(dirname(process.execPath), 'LICENSES.chromium.html');
        if (lstatSync(file, { throwIfNoEntry: false })) await open(file);
      },
    },
  };
}

/** Leaves a file alone that is there already. */
function createFile(file: string, text: string): void {
  try {
    // 'wx' makes the check and the creation one step: if the file is there, the write fails with
    // EEXIST and changes nothing. Any other error goes on to `attempt`, which logs it.
    writeFileSync(file, text, { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
}
