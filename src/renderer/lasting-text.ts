import type { AttachedImage } from '../shared/messages/fields.ts';

export type LastingPicture = { name: string; image: AttachedImage };
export type LastingPictures = ReadonlyMap<string, LastingPicture>;

/** Of two texts the one with the higher count is the later one. */
type Kept = { count: number; text: string };
/** Its pieces lie beside it. */
type KeptPicture = LastingPicture & { pieces: number };

const storeName = 'kept';
const textKey = 'text';
const pieceLength = 500_000;

/**
 * A text that the next window finds again, with the pictures that belong to it. The browser writes `localStorage` to
 * the disk the more rarely the more is written: a power cut would take a minute of typing. The database is on the disk
 * at once, but may not finish what a page begins as it goes, so that the last text stands in `localStorage` as well.
 */
export class LastingText {
  private readonly name: string;
  private database: IDBDatabase | null = null;
  /** Null until it was read. */
  private last: Kept | null = null;
  private readonly pictures = new Set<string>();

  constructor(name: string) {
    this.name = name;
  }

  async read(): Promise<{ text: string; pictures: LastingPictures }> {
    const found = new Map<string, unknown>();
    try {
      this.database = await openDatabase(this.name);
      const store = this.database.transaction(storeName).objectStore(storeName);
      const [keys, values] = await Promise.all([answer(store.getAllKeys()), answer(store.getAll())]);
      for (const [at, key] of keys.entries()) found.set(String(key), values[at]);
    } catch (error) {
      console.error(`${this.name}: ${error}`);
    }
    const saved = found.get(textKey) as Kept | undefined;
    found.delete(textKey);
    const atTheEnd = {
      count: Number(localStorage.getItem(this.countName) ?? 0),
      text: localStorage.getItem(this.name) ?? '',
    };
    this.last = saved && saved.count >= atTheEnd.count ? saved : atTheEnd;
    // Also those of which there are only pieces: they go with the next text.
    for (const key of found.keys()) this.pictures.add(key.split(' ')[0]!);
    const pictures = [...this.pictures].flatMap(id => {
      const picture = found.get(id) as KeptPicture | undefined;
      if (!picture) return [];
      const data = Array.from({ length: picture.pieces }, (_, at) => found.get(`${id} ${at}`)).join('');
      return [[id, { name: picture.name, image: { ...picture.image, data } }] as const];
    });
    return { text: this.last.text, pictures: new Map(pictures) };
  }

  /** Each picture is written once, and goes when it is not among them any more. `leaving`: the page may end now. */
  write(text: string, leaving: boolean, pictures: LastingPictures = new Map()): void {
    if (!this.last) return;
    const isNew = text !== this.last.text;
    if (isNew) this.last = { count: this.last.count + 1, text };
    if (leaving) this.writeAtTheEnd();
    if (!isNew) return;
    const { last } = this;
    for (const [id, picture] of pictures) {
      if (this.pictures.has(id)) continue;
      this.pictures.add(id);
      // Without it the next window says that it is missing.
      this.savePicture(id, picture, leaving).catch(error => console.error(`${this.name}: ${error}`));
    }
    const gone = [...this.pictures].filter(id => !pictures.has(id));
    for (const id of gone) this.pictures.delete(id);
    const saved = this.change(store => {
      store.put(last, textKey);
      for (const id of gone) store.delete(IDBKeyRange.bound(id, `${id}~`));
    });
    saved.then(
      () => {
        if (this.last !== last) return;
        localStorage.removeItem(this.name);
        localStorage.removeItem(this.countName);
      },
      () => this.writeAtTheEnd(),
    );
  }

  /** Nobody can type while a piece is handed over, so that there is time between them, unless the page ends. */
  private async savePicture(id: string, { name, image }: LastingPicture, leaving: boolean): Promise<void> {
    const { data } = image;
    const pieces = Math.ceil(data.length / pieceLength);
    for (let at = 0; at < pieces; at += 1) {
      const piece = data.slice(at * pieceLength, (at + 1) * pieceLength);
      const saved = this.change(store => store.put(piece, `${id} ${at}`));
      if (!leaving) await saved;
      if (!this.pictures.has(id)) return;
    }
    await this.change(store => store.put({ name, image: { ...image, data: '' }, pieces }, id));
  }

  /** Settles when it is on the disk. */
  private async change(how: (store: IDBObjectStore) => void): Promise<void> {
    if (!this.database) throw new Error('there is no database');
    const transaction = this.database.transaction(storeName, 'readwrite', { durability: 'strict' });
    how(transaction.objectStore(storeName));
    transaction.commit();
    await new Promise((done, fail) => {
      transaction.oncomplete = done;
      transaction.onabort = () => fail(transaction.error);
    });
  }

  private get countName(): string {
    return `${this.name}.count`;
  }

  private writeAtTheEnd(): void {
    const { count, text } = this.last!;
    try {
      if (text) localStorage.setItem(this.name, text);
      else localStorage.removeItem(this.name);
      localStorage.setItem(this.countName, String(count));
    } catch {
      // More than fits: it lives as long as the window.
    }
  }
}

function openDatabase(name: string): Promise<IDBDatabase> {
  const request = indexedDB.open(name);
  request.onupgradeneeded = () => request.result.createObjectStore(storeName);
  return answer(request);
}

const answer = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((done, fail) => {
    request.onsuccess = () => done(request.result);
    request.onerror = () => fail(request.error);
  });
