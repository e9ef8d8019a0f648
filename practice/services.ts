import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { version } from '../package.json';
import { type AccountService, startAccountService } from './account-service/server.ts';
import { fetchTrusting } from './account-service/trusting-fetch.ts';
import { startColleague } from './dispatch-service/colleague.ts';
import { startDispatchService } from './dispatch-service/server.ts';
import { type ModelServer, startModelServer } from './model-server/server.ts';
import { startUpdateRepository } from './update-repository/server.ts';

export type Services = {
  models: ModelServer;
  accounts: AccountService;
  /** How the application finds all of them. */
  environment: { [name: string]: string };
  close(): Promise<void>;
};

/** Whoever starts the practice services is that user everywhere. */
const colleagueToken = 'practice-colleague';

/** Everything that the application has to have to answer. The folder keeps addresses, and who has signed in. */
export async function startServices(folder: string): Promise<Services> {
  mkdirSync(folder, { recursive: true });
  const addressFile = join(folder, 'model-server.txt');
  const before = readAddress(addressFile);
  const models = await startModelServer({ port: Number(before?.port ?? 0), listAll: true });
  if (models.url !== before?.origin) {
    // An account keeps the address of its models for hours: whoever has one signs in again, at a new address too.
    rmSync(join(folder, 'account-service.json'), { force: true });
    writeFileSync(addressFile, models.url);
  }
  const accounts = await startAccountService({ models: models.url, folder });
  const dispatch = await startDispatchService({
    tls: accounts.tls,
    userOf: token => (token === colleagueToken ? accounts.user.username : accounts.userOf(token)),
  });
  const colleague = await startColleague({
    url: dispatch.url,
    token: colleagueToken,
    fetchImpl: fetchTrusting(accounts.certificate),
    folder: join(folder, 'colleague'),
  });
  const updates = await startUpdateRepository();
  const [major = 0, minor = 0] = version.split('.').map(Number);
  // One of each line: there is something new to install, and something to move to.
  for (const line of ['', '-dev.1']) updates.publish(`${major}.${minor + 1}.0${line}`);
  return {
    models,
    accounts,
    environment: {
      ...accounts.environment,
      ORU_DESKTOP_PERSONAL_DISPATCH_URL: dispatch.url,
      ORU_NEXUS_URL: updates.url,
    },
    close: async () => {
      await colleague.close();
      await Promise.all([models.close(), accounts.close(), dispatch.close(), updates.close()]);
    },
  };
}

function readAddress(file: string): URL | null {
  try {
    return new URL(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}
