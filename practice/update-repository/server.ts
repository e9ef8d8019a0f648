import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { Certificate } from '../account-service/certificate.ts';
import { serve } from '../serve.ts';

/** What stands at an address: a file, a redirect, a file whose sending breaks off in the middle, or one without an end. */
export type Answer = Uint8Array | string | { redirect: string } | { cut: Uint8Array } | { endless: string };

export type UpdateRepository = {
  /** What a development build takes as ORU_NEXUS_URL. */
  url: string;
  /** Signs the lists of installers, and is made anew each time: a build that is to trust it must be told so. */
  publicKey: string;
  /** By their path. A test may spoil or take away any of them. */
  files: Map<string, Answer>;
  /** Lists and signs an installer, and makes its version the latest of its line. Gives the path of its folder. */
  publish(version: string, installer?: string, arch?: string): string;
  close(): Promise<void>;
};

/** The versions of the application, as a repository manager serves them: raw files. With `tls` over https. */
export async function startUpdateRepository(tls?: Certificate): Promise<UpdateRepository> {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const files = new Map<string, Answer>();
  const answer: RequestListener = ({ url = '' }, response) => {
    const file = files.get(decodeURIComponent(url));
    if (file === undefined) response.writeHead(404).end();
    else if (typeof file === 'string' || file instanceof Uint8Array) response.end(file);
    else if ('redirect' in file) response.writeHead(302, { location: file.redirect }).end();
    else if ('endless' in file) {
      const more = () => {
        while (!response.destroyed && response.write(file.endless));
      };
      response.on('drain', more);
      more();
    } else {
      response.writeHead(200, { 'content-length': file.cut.length });
      response.write(file.cut.subarray(0, file.cut.length / 2), () => response.destroy());
    }
  };
  const { port, close } = await serve(tls ? createTlsServer(tls, answer) : createServer(answer));
  return {
    url: `${tls ? 'https' : 'http'}://127.0.0.1:${port}`,
    publicKey: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    files,
    publish(version, installer = 'This installs nothing.\n', arch = process.arch) {
      const development = version.includes('-dev.');
      const line = development
        ? '/repository/oru-bin-dev/oru-windows/dev'
        : '/repository/oru-bin/oru-windows/release';
      const folder = `${line}/${version}`;
      const name = `oru-windows-${version}-${arch}-setup-unsigned.exe`;
      const list = `${createHash('sha256').update(installer).digest('hex')}  ${name}\n`;
      files.set(`${folder}/${name}`, installer);
      files.set(`${folder}/sha256sums.txt`, list);
      files.set(
        `${folder}/sha256sums.txt.sig`,
        sign('sha256', Buffer.from(list), privateKey).toString('base64'),
      );
      files.set(`${line}/latest/VERSION`, `${version}\n`);
      return folder;
    },
    close,
  };
}
