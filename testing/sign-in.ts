/*
 * Signs in to the practice account service and leaves the account in secret files below
 * `dataRoot`. The service's own `decide` approves the user code, in place of a person at a
 * browser.
 */
import { join } from 'node:path';
import type { AccountService } from '../practice/account-service/server.ts';
import { signInServers } from '../src/main/account/build-endpoints.ts';
import { SecretFileStore, secretCodec } from '../src/main/account/secrets/secret-files.ts';
import { httpClient } from '../src/main/account/sign-in/http.ts';
import { StoredAccounts } from '../src/main/account/stored-accounts.ts';
import { userProtection } from '../src/main/desktop/chromium/protection.ts';

/** Signs in as the application does, without its window: its next start finds the account that it left. */
export async function signInAhead(service: AccountService, dataRoot: string): Promise<void> {
  const version = '0.1.0-dev.1';
  const protection = userProtection(join(dataRoot, 'secrets.key'));
  const accounts = new StoredAccounts({
    store: new SecretFileStore(join(dataRoot, 'oru-windows', 'secrets'), secretCodec({ protection })),
    http: httpClient(fetch),
    version,
    device: 'tests',
    now: Date.now,
    // Returns at once, so a wait within the sign-in costs the test no time.
    sleep: async () => {},
    log: console.error,
  });
  // The `!` relies on `signInServers` giving an entry with the id `personal`; without one, `at`
  // would get undefined.
  const server = signInServers({}, service.environment, version).find(({ id }) => id === 'personal')!;
  const account = accounts.at(server);
  const approve = ({ userCode }: { userCode: string }) => service.decide(userCode, 'approve');
  accounts.replace(account, await account.signIn(approve, new AbortController().signal));
}
