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
