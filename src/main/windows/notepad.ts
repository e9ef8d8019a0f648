import { spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { windowsFolder } from '../../node/programs/process-tree.ts';
import { outsideHostJob } from './host-job.ts';

/** Every Windows has this editor, also where no program is chosen for a kind of file. */
export function openInNotepad(file: string): void {
  if (process.platform !== 'win32') return;
  const notepad = win32.join(windowsFolder(process.env), 'System32', 'notepad.exe');
  void outsideHostJob(async () => {
    const editor = spawn(notepad, [file], { detached: true, stdio: 'ignore' });
    editor.on('error', () => {});
    editor.unref();
  });
}
