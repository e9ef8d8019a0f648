import type { Transport } from '../../../../shared/messages/desktop-api.ts';

/** The channel between the window's page and the view that is drawn over it. */
export const viewChannel = '.view';

/** What the host says there: where to draw, a picture, or nothing any more. */
export type SurfaceOrder =
  | { kind: 'place'; x: number; y: number; width: number; height: number }
  | { kind: 'draw'; picture: string }
  | { kind: 'hide' };

/** What the user does there, in the web engine's own words: a command for its input and what belongs to it. */
export type SurfaceInput = [command: string, parameters: { [name: string]: unknown }];

type Rest = { preventDefault(): void; stopImmediatePropagation(): void; target: unknown };
type Held = { altKey: boolean; ctrlKey: boolean; metaKey: boolean; shiftKey: boolean };
type Pointed = Rest &
  Held & { type: string; clientX: number; clientY: number; button: number; buttons: number; detail: number };
type Scrolled = Pointed & { deltaX: number; deltaY: number };
type Pressed = Rest &
  Held & {
    type: string;
    key: string;
    code: string;
    keyCode: number;
    repeat: boolean;
    location: number;
    isComposing: boolean;
  };
type Typed = Rest & { data: string | null; isComposing: boolean };
type Pasted = Rest & { clipboardData: { getData(type: string): string } };
type Element = {
  style: { cssText: string; display: string };
  value: string;
  width: number;
  height: number;
  ariaLabel: string;
  blur(): void;
  setPointerCapture(id: number): void;
  getContext(kind: '2d'): { drawImage(picture: unknown, x: number, y: number): void };
  addEventListener(type: string, listener: (event: never) => void, options?: { passive: boolean }): void;
};
type Scope = {
  __oruTransport: Transport;
  document: { createElement(tag: string): Element; body: { append(...elements: Element[]): void } };
  addEventListener(type: string, listener: (event: never) => void, capture: boolean): void;
  createImageBitmap(picture: unknown): Promise<{ width: number; height: number }>;
};

/**
 * Runs in the window's page before its own scripts: its text is sent there, so it can use nothing from outside.
 * Draws the pictures of a view over the page, and passes on what the user does to them.
 */
export function installViewSurface(channel: string): void {
  const scope = globalThis as unknown as Scope;
  const transport = scope.__oruTransport;
  const tell = (...input: SurfaceInput) => transport.send(channel, input);
  let at = { x: 0, y: 0 };

  /** A field takes the keys, so that input methods work; the picture lies under it. */
  const build = () => {
    const picture = scope.document.createElement('canvas');
    const field = scope.document.createElement('input');
    field.ariaLabel = '웹 페이지';
    scope.document.body.append(picture, field);
    listen(field);
    return { picture, field };
  };
  let built: ReturnType<typeof build> | null = null;

  const held = ({ altKey, ctrlKey, metaKey, shiftKey }: Held) =>
    Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);

  const listen = (field: Element) => {
    const buttons = ['left', 'middle', 'right', 'back', 'forward'];
    const types: { [type: string]: string } = {
      mousedown: 'mousePressed',
      mouseup: 'mouseReleased',
      mousemove: 'mouseMoved',
      wheel: 'mouseWheel',
    };
    const point = (event: Pointed) => ({
      type: types[event.type],
      x: event.clientX - at.x,
      y: event.clientY - at.y,
      modifiers: held(event),
      buttons: event.buttons,
    });
    const onMouse = (event: Pointed) => {
      const button = event.type === 'mousemove' && event.buttons === 0 ? 'none' : buttons[event.button];
      tell('dispatchMouseEvent', { ...point(event), button, clickCount: event.detail });
    };
    for (const type of ['mousedown', 'mouseup', 'mousemove']) field.addEventListener(type, onMouse);
    // What is dragged out of the picture still belongs to it.
    field.addEventListener('pointerdown', ({ pointerId }: { pointerId: number }) =>
      field.setPointerCapture(pointerId),
    );
    field.addEventListener('contextmenu', (event: Rest) => event.preventDefault());
    const onWheel = (event: Scrolled) => {
      event.preventDefault();
      const { deltaX, deltaY } = event;
      tell('dispatchMouseEvent', { ...point(event), deltaX, deltaY });
    };
    field.addEventListener('wheel', onWheel, { passive: false });

    const onKey = (event: Pressed) => {
      if (event.target !== field) return;
      // The window's own keys do not work here.
      event.stopImmediatePropagation();
      const { type, key, code, keyCode, repeat, location, ctrlKey, metaKey } = event;
      // A word that is being composed comes as text.
      if (event.isComposing || keyCode === 229) return;
      if (ctrlKey && code === 'KeyV') return;
      event.preventDefault();
      field.value = '';
      const text = key === 'Enter' ? '\r' : key.length === 1 && !ctrlKey && !metaKey ? key : '';
      const down = text ? 'keyDown' : 'rawKeyDown';
      tell('dispatchKeyEvent', {
        type: type === 'keyup' ? 'keyUp' : down,
        key,
        code,
        windowsVirtualKeyCode: keyCode,
        modifiers: held(event),
        autoRepeat: repeat,
        location,
        ...(type === 'keydown' && text && { text }),
      });
    };
    for (const type of ['keydown', 'keyup']) scope.addEventListener(type, onKey, true);
    field.addEventListener('compositionupdate', ({ data }: Typed) => {
      const text = data ?? '';
      tell('imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    });
    field.addEventListener('compositionend', ({ data }: Typed) => tell('insertText', { text: data ?? '' }));
    field.addEventListener('input', ({ data, isComposing }: Typed) => {
      if (data && !isComposing) tell('insertText', { text: data });
    });
    field.addEventListener('paste', (event: Pasted) => {
      event.preventDefault();
      tell('insertText', { text: event.clipboardData.getData('text/plain') });
    });
  };

  const draw = async (text: string) => {
    const bytes = Uint8Array.from(atob(text), character => character.charCodeAt(0));
    const bitmap = await scope.createImageBitmap(new Blob([bytes]));
    const { picture } = built!;
    picture.width = bitmap.width;
    picture.height = bitmap.height;
    picture.getContext('2d').drawImage(bitmap, 0, 0);
  };

  transport.listen(channel, order => {
    const what = order as SurfaceOrder;
    if (what.kind === 'draw') {
      draw(what.picture).finally(() => tell('drawn', {}));
      return;
    }
    if (what.kind === 'hide') {
      if (!built) return;
      built.field.blur();
      // The next page to be shown may be another one.
      built.picture.width = 0;
      for (const element of [built.picture, built.field]) element.style.display = 'none';
      return;
    }
    built ??= build();
    at = what;
    const place = `all: initial; position: fixed; z-index: 2147483647; left: ${what.x}px; top: ${what.y}px; width: ${what.width}px; height: ${what.height}px;`;
    built.picture.style.cssText = `${place} background: #fff;`;
    built.field.style.cssText = `${place} opacity: 0; cursor: default;`;
  });
}
