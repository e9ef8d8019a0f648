/*
 * Runs `watchPress` without a page: plain event targets stand for the element and the window, once
 * for the pointer and once for the space bar.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchPress } from './press.ts';

test.each([
  [new Event('pointerdown'), 'pointerup'],
  [Object.assign(new Event('keydown'), { key: ' ' }), 'keyup'],
])('changes wait for the click, and no press leaves anything behind in the window', async (down, up) => {
  // The types listened for at present. One still in here at the end is a listener left behind.
  const held = new Set<string>();
  class Watched extends EventTarget {
    override addEventListener(type: string, listener: EventListener) {
      held.add(type);
      super.addEventListener(type, listener);
    }
    override removeEventListener(type: string, listener: EventListener) {
      held.delete(type);
      super.removeEventListener(type, listener);
    }
  }
  const window = new Watched();
  vi.stubGlobal('window', window);
  onTestFinished(() => {
    vi.unstubAllGlobals();
  });
  const element = new EventTarget();
  const later = vi.fn();
  const pressed = watchPress(element as HTMLElement, later);
  element.dispatchEvent(down);
  // Asking during the press is also what books the call of `later`.
  expect(pressed()).toBe(true);
  window.dispatchEvent(new Event(up));
  // Still true: the release is handled in a timer, after the click.
  expect(pressed()).toBe(true);
  await vi.waitFor(() => expect(later).toHaveBeenCalledOnce());
  expect(pressed()).toBe(false);
  expect([...held]).toEqual([]);
});
