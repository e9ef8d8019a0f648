import { startServices } from './services.ts';

/** The practice services in one process, for whoever cannot start them inside their own. */
async function main(): Promise<void> {
  const parent = process.ppid;
  const [, , folder] = process.argv;
  if (!folder) throw new Error('name the folder that keeps their addresses');
  const { models, accounts, close } = await startServices(folder);

  let ending = false;
  const end = async () => {
    if (ending) return;
    ending = true;
    await close();
    process.exit(0);
  };
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, end);
  process.stdin.on('end', end).on('close', end).on('error', end).resume();
  // A parent that was killed may leave its end of stdin open in another child.
  setInterval(() => process.ppid !== parent && end(), 500);

  console.log(JSON.stringify({ model: models.url, environment: accounts.environment }));
}

main().catch(error => {
  console.error(`The practice services could not start: ${error.message}`);
  process.exitCode = 1;
});
