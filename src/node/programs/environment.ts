/** Variables of a child process. Windows takes their names in any letter case, so they are looked up that way. */
export type Environment = { [name: string]: string };

export function envValueAnyCase(env: NodeJS.ProcessEnv, name: string): string | undefined {
  const wanted = name.toLowerCase();
  const key = Object.keys(env).find(key => key.toLowerCase() === wanted && env[key] !== undefined);
  return key === undefined ? undefined : env[key];
}

/** A copy without unset variables and without those whose name matches. */
export function environmentWithout(env: NodeJS.ProcessEnv, names: RegExp): Environment {
  const copy: Environment = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && !names.test(name)) copy[name] = value;
  }
  return copy;
}

/** `changes` over `env`, a name in another letter case replacing its twin. */
export function withEnvironment(env: NodeJS.ProcessEnv, changes: Environment): Environment {
  const names = new Set(Object.keys(changes).map(name => name.toLowerCase()));
  const kept = Object.entries(env).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !names.has(entry[0].toLowerCase()),
  );
  return { ...Object.fromEntries(kept), ...changes };
}
