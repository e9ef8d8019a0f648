/**
 * A JSON number as it stood in the document (1.50, 1E+2, -0). Keeping the literal lets integers of any size
 * compare exactly and lets a document be written back unchanged.
 */
export class JsonNumber {
  readonly lit: string;

  constructor(lit: string) {
    this.lit = lit;
  }

  isInt(): boolean {
    return !/[.eE]/.test(this.lit);
  }

  float(): number {
    return Number(this.lit);
  }

  /** The exact value; only for integer literals. */
  big(): bigint {
    return BigInt(this.lit);
  }
}

/** An object of a JSON document: its keys in the order in which they first stood, the last value of each. */
export class JsonObject {
  readonly keys: string[] = [];
  private readonly members = new Map<string, JsonValue>();

  constructor(members: Iterable<readonly [string, JsonValue]> = []) {
    for (const [key, value] of members) this.set(key, value);
  }

  get size(): number {
    return this.members.size;
  }

  set(key: string, value: JsonValue): void {
    if (!this.members.has(key)) this.keys.push(key);
    this.members.set(key, value);
  }

  has(key: string): boolean {
    return this.members.has(key);
  }

  get(key: string): JsonValue | undefined {
    return this.members.get(key);
  }

  /** The value, where an absent key reads like a stored null. */
  value(key: string): JsonValue {
    return this.members.get(key) ?? null;
  }
}

export type JsonValue = null | boolean | string | JsonNumber | JsonValue[] | JsonObject;

export const isJsonScalar = (value: JsonValue): value is null | boolean | string | JsonNumber =>
  !Array.isArray(value) && !(value instanceof JsonObject);
