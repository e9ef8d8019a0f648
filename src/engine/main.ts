import { restoreNodeOptions } from '../node/programs/node-options.ts';
import { trustSystemCertificates } from '../node/system-certificates.ts';
import { Engine } from './engine.ts';
import { enginePort } from './port.ts';

restoreNodeOptions();
trustSystemCertificates();
const port = enginePort();
const engine = new Engine(port.post, code => process.exit(code));

// The engine outlives its own errors; the host writes them into its log.
for (const event of ['uncaughtException', 'unhandledRejection']) {
  process.on(event, error => engine.reportError(`engine: ${error?.stack ?? error}`));
}

port.listen(record => engine.receive(record));
