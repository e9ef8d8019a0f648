import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type AccountService, startAccountService } from './account-service/server.ts';
import { type ModelServer, startModelServer } from './model-server/server.ts';

export type Services = { models: ModelServer; accounts: AccountService; close(): Promise<void> };

/** Everything that the application has to have to answer. The folder keeps addresses, and who has signed in. */
export async function startServices(folder: string): Promise<Services> {
  mkdirSync(folder, { recursive: true });
  const addressFile = join(folder, 'model-server.txt');
  const before = readAddress(addressFile);
  const models = await startModelServer({ port: Number(before?.port ?? 0) });
  if (models.url !== before?.origin) {
    // An account keeps the address of its models for hours: whoever has one signs in again, at a new address too.
    rmSync(join(folder, 'account-service.json'), { force: true });
    writeFileSync(addressFile, models.url);
  }
  const accounts = await startAccountService({ models: models.url, folder });
  return {
    models,
    accounts,
    close: async () => void (await Promise.all([models.close(), accounts.close()])),
  };
}

function readAddress(file: string): URL | null {
  try {
    return new URL(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}
