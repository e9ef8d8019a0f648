import type { PageOutput } from '../../../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../../../shared/messages/page-requests.ts';
import { newId } from '../../new-id.ts';
import { AtPathMatcher } from './at-paths.ts';

const freshMs = 30_000;

/** The paths of the session's folder. A list stays of use while the next one is on its way. */
export class FileList {
  private readonly request: (request: PageRequest) => void;
  private known: { folder: string; at: number; matcher: AtPathMatcher } | null = null;
  private waiting: string | null = null;

  constructor(request: (request: PageRequest) => void) {
    this.request = request;
  }

  /** Null while there is no list of the folder yet. */
  of(folder: string): AtPathMatcher | null {
    const { known } = this;
    const isFresh = known?.folder === folder && Date.now() - known.at <= freshMs;
    if (!isFresh && this.waiting === null) {
      this.waiting = newId();
      this.request({ type: 'mentions.list', requestId: this.waiting, cwd: folder });
    }
    return known?.folder === folder ? known.matcher : null;
  }

  /** True for the list that was waited for, as soon as it can be searched. */
  async take({ requestId, cwd, paths, partial }: PageOutput<'mentions.paths'>): Promise<boolean> {
    if (requestId !== this.waiting) return false;
    const matcher = await AtPathMatcher.of(paths, partial);
    this.known = { folder: cwd, at: Date.now(), matcher };
    if (requestId === this.waiting) this.waiting = null;
    return true;
  }

  /** Nobody answers any more. */
  forgetWaiting(): void {
    this.waiting = null;
  }
}
