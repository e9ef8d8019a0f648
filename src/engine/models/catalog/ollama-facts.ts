import type { ModelRow } from '../table/model-row.ts';
import { modelBaseUrl, modelProtocol } from '../table/model-row.ts';
import {
  type DetectedWindow,
  loadOllamaModel,
  probeOllamaContext,
  probeOllamaVision,
} from '../table/ollama-probe.ts';

export type OllamaFactsDeps = {
  fetch: typeof fetch;
  keyOf: (row: ModelRow) => Promise<string | null>;
  /** Something new is known. */
  changed: () => void;
};

/** What only the Ollama server knows of a table row: its context window and whether it takes images. */
export class OllamaFacts {
  private readonly deps: OllamaFactsDeps;
  private readonly windows = new Map<string, DetectedWindow>();
  /** Null for a model that was asked and did not say: it is not asked again. */
  private readonly visions = new Map<string, boolean | null>();
  private readonly asking = new Set<string>();

  constructor(deps: OllamaFactsDeps) {
    this.deps = deps;
  }

  window(id: string): DetectedWindow | undefined {
    return this.windows.get(id);
  }

  vision(id: string): boolean | undefined {
    return this.visions.get(id) ?? undefined;
  }

  /** Forgets the window of one model, or of all. */
  forgetWindow(id?: string): void {
    if (id === undefined) this.windows.clear();
    else this.windows.delete(id);
  }

  /** Asks in the background for what the row leaves open; `force` asks again for a known window. */
  detect(row: ModelRow, force: boolean): void {
    const { id } = row;
    if (modelProtocol(row) !== 'ollama' || this.asking.has(id)) return;
    const wantsWindow = !row.contextWindow && (force || !this.windows.has(id));
    const wantsVision = row.vision === undefined && !this.visions.has(id);
    if (!wantsWindow && !wantsVision) return;
    this.asking.add(id);
    void this.ask(row, wantsWindow, wantsVision).finally(() => this.asking.delete(id));
  }

  /** The server knows it once the model is loaded, which the next prompt would have to wait for as well. */
  async loadedWindow(row: ModelRow, signal: AbortSignal): Promise<number | null> {
    if (modelProtocol(row) !== 'ollama') return null;
    // Asked anew each time: the user may just have given it more.
    const found = await this.ask(row, true, false);
    if (found) return found.size;
    const key = await this.deps.keyOf(row).catch(() => null);
    await loadOllamaModel(modelBaseUrl(row), row.id, key, this.deps.fetch, signal);
    return (await this.ask(row, true, false))?.size ?? null;
  }

  private async ask(
    row: ModelRow,
    wantsWindow: boolean,
    wantsVision: boolean,
  ): Promise<DetectedWindow | null> {
    const { fetch, keyOf, changed } = this.deps;
    const { id } = row;
    const address = modelBaseUrl(row);
    const key = await keyOf(row).catch(() => null);
    let news = false;
    let found: DetectedWindow | null = null;
    if (wantsVision) {
      const vision = await probeOllamaVision(address, id, key, fetch);
      this.visions.set(id, vision);
      news = vision !== null;
    }
    if (wantsWindow) {
      found = await probeOllamaContext(address, id, key, fetch);
      const before = this.windows.get(id);
      if (found) this.windows.set(id, found);
      news ||= found !== null && (found.size !== before?.size || found.source !== before.source);
    }
    if (news) changed();
    return found;
  }
}
