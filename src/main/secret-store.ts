export type SecretStore = {
  /** Null when there is none. */
  get(name: string): string | null;
  set(name: string, value: string): void;
  /** A missing name is no error. */
  delete(name: string): void;
};

/** Keeps secrets for the life of the process only. */
export function memorySecretStore(): SecretStore {
  const secrets = new Map<string, string>();
  return {
    get: name => secrets.get(name) ?? null,
    set: (name, value) => void secrets.set(name, value),
    delete: name => void secrets.delete(name),
  };
}
