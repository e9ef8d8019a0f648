/**
 * The program `glab`: it tells the practice GitLab how it was called, and prints the answer. Its text is written into
 * a file of its own, so it uses nothing from around it.
 */
function glab(require: NodeJS.Require, folder: string): void {
  const { execFileSync } = require('node:child_process') as typeof import('node:child_process');
  const { readFileSync } = require('node:fs') as typeof import('node:fs');
  const { request } = require('node:http') as typeof import('node:http');
  const args = process.argv.slice(2);

  const fail = (error: unknown) => {
    process.stderr.write(`glab: dial tcp: ${error}\n`);
    process.exitCode = 1;
  };
  /** Where the working folder's project lies; empty when nobody knows. */
  const origin = () => {
    try {
      return String(execFileSync('git', ['remote', 'get-url', 'origin'], { stdio: 'pipe' })).trim();
    } catch {
      return '';
    }
  };

  try {
    const call = {
      args,
      origin: args.some(argument => argument.includes(':id')) ? origin() : '',
      host: process.env.GITLAB_HOST ?? '',
      input: args.includes('--input') || args.includes('git-credential') ? readFileSync(0, 'utf8') : '',
    };
    const address = readFileSync(`${folder}/address`, 'utf8');
    const asked = request(address, { method: 'POST' }, response => {
      let text = '';
      response.setEncoding('utf8').on('data', piece => {
        text += piece;
      });
      response.on('end', () => {
        const { stdout, stderr, code } = JSON.parse(text);
        process.stdout.write(stdout);
        process.stderr.write(stderr);
        process.exitCode = code;
      });
    });
    asked.on('error', fail).end(JSON.stringify(call));
  } catch (error) {
    fail(error);
  }
}

/** It names its interpreter in full: nobody's PATH has to have one. */
export const programText = `#!${process.execPath}\n(${glab})(require, __dirname);\n`;
