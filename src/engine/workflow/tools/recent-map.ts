const most = 1_000;

/** Keeps what was set last; the engine runs for weeks. */
export class RecentMap<V> extends Map<string, V> {
  override set(key: string, value: V): this {
    this.delete(key);
    super.set(key, value);
    if (this.size > most) this.delete(this.keys().next().value!);
    return this;
  }
}
