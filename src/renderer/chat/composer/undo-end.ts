/**
 * Ends Ctrl+Z where the text in a box began. The browser still knows the steps of the texts before it, and would bring
 * pieces of them into this one.
 */
export class UndoEnd {
  private first = '';
  /** How often the text has come back to what it was at first. */
  private returns = 0;

  constructor(box: HTMLTextAreaElement) {
    box.addEventListener('beforeinput', event => {
      if (event.inputType !== 'historyUndo' || box.value !== this.first) return;
      if (this.returns === 0) event.preventDefault();
      else this.returns -= 1;
    });
    box.addEventListener('input', event => {
      const isUndone = (event as InputEvent).inputType === 'historyUndo';
      if (!isUndone && box.value === this.first) this.returns += 1;
    });
  }

  /** Another text stands in the box, and nobody typed it. */
  begin(text: string): void {
    this.first = text;
    this.returns = 0;
  }
}
