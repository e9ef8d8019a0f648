import { clampPaneWidth } from './widths.ts';

export type SplitterConfig = {
  splitter: HTMLElement;
  /** The right edge of the pane, which does not move while it is made wider. */
  right(): number;
  min: number;
  room(): number;
  /** Asked once before the width changes. */
  width(): number;
  setWidth(width: number): void;
  close(): void;
  /** The user has settled on a width. */
  saved(width: number): void;
};

const keyStep = 20;

/** Lets the user drag the left edge of a pane, or move it with the arrow keys. Far enough, and the pane closes. */
export function attachSplitter(config: SplitterConfig): void {
  const { splitter, min } = config;

  splitter.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    event.preventDefault();
    const before = config.width();
    const right = config.right();
    let width = before;
    const ended = new AbortController();
    const { signal } = ended;
    const mark = (on: boolean) => {
      splitter.classList.toggle('dragging', on);
      document.body.classList.toggle('resizing', on);
    };
    const end = () => {
      ended.abort();
      mark(false);
      if (width !== before) config.saved(width);
    };
    const move = ({ clientX }: PointerEvent) => {
      const wanted = clampPaneWidth(right - clientX, config.room(), min);
      width = wanted ?? before;
      config.setWidth(width);
      if (wanted !== null) return;
      end();
      config.close();
    };
    splitter.setPointerCapture(event.pointerId);
    mark(true);
    splitter.addEventListener('pointermove', move, { signal });
    splitter.addEventListener('pointerup', end, { signal });
    splitter.addEventListener('pointercancel', end, { signal });
  });

  splitter.addEventListener('keydown', event => {
    const step = { ArrowLeft: keyStep, ArrowRight: -keyStep, Home: Number.NEGATIVE_INFINITY }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    const before = config.width();
    const width = clampPaneWidth(before + step, config.room(), min);
    if (width === null) config.close();
    else if (width !== before) {
      config.setWidth(width);
      config.saved(width);
    }
  });
}
