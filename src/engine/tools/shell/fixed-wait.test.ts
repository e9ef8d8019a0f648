/*
 * Pins down which shell commands findFixedWait reports as waiting too long, and which it lets
 * through with null.
 */
import { expect, test } from 'vitest';
import { findFixedWait } from './fixed-wait.ts';

// The wait is expected alone, with runs of spaces made one. Of 5 s and 20 s in one command, the 20
// s is given.
test.each([
  ['Start-Sleep 30', 'Start-Sleep 30'],
  ['start-sleep  -Seconds   30', 'start-sleep -Seconds 30'],
  ['Start-Sleep -Milliseconds 30000', 'Start-Sleep -Milliseconds 30000'],
  ['sleep -s:15', 'sleep -s:15'],
  ['npm run dev; timeout /t 30 /nobreak', 'timeout /t 30 /nobreak'],
  ['timeout.exe /t -1', 'timeout.exe /t -1'],
  ['[System.Threading.Thread]::Sleep(15000)', '[System.Threading.Thread]::Sleep(15000)'],
  ['& { Start-Sleep 60 }', 'Start-Sleep 60'],
  ['Start-Sleep 5; Start-Sleep 20', 'Start-Sleep 20'],
  ['while (!(Test-Path x)) { Start-Sleep 10 }', 'Start-Sleep 10'],
  ['Start-Job { x }; Start-Sleep 60', 'Start-Sleep 60'],
  ['Write-Output "it’s”; Start-Sleep 60', 'Start-Sleep 60'],
])('%s waits too long', (command, wait) => {
  expect(findFixedWait(command)).toBe(wait);
});

// Short waits pass, as 9.5 s does where 10 s above does not. So does the text of a wait in quotes,
// comments or a here-string, and a wait inside the block of Start-Job.
test.each([
  'Start-Sleep',
  'Start-Sleep 9.5',
  'Start-Sleep -Milliseconds 5000',
  'Start-Sleep -Duration 60',
  'timeout /t 5',
  '[Threading.Thread]::Sleep(500)',
  "Write-Output 'Start-Sleep 60'",
  'Write-Output "say `"; Start-Sleep 60"',
  '# Start-Sleep 60',
  '<# ; Start-Sleep 60 #> dir',
  "$text = @'\nit's: ; Start-Sleep 60\n'@",
  'Start-Job { Start-Sleep 60 }',
  'Start-Job -ScriptBlock { if ($x) { y }; & { Start-Sleep 60 } }',
  'Invoke-Sleep 60',
  '$timeout = 60',
  'Set-Timeout 60',
])('%s may run', command => {
  expect(findFixedWait(command)).toBeNull();
});
