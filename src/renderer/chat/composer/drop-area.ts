/** Takes files that are dropped on an element. Dropped elsewhere in the window, they do nothing. */
export function takeDrops(
  area: HTMLElement,
  { usable, drop }: { usable(): boolean; drop(files: File[]): void },
): void {
  const isInside = ({ target }: Event) => area.contains(target as Node) && usable();
  document.addEventListener('dragover', event => {
    // A drag without files, such as selected text, keeps the browser's own handling.
    if (!event.dataTransfer?.types.includes('Files')) return;
    // Without this the browser fires no drop here.
    event.preventDefault();
    event.dataTransfer.dropEffect = isInside(event) ? 'copy' : 'none';
    area.classList.toggle('drop-target', isInside(event));
  });
  document.addEventListener('dragleave', event => {
    // Moving between elements names the one entered; null means the drag has left the window.
    if (!event.relatedTarget) area.classList.remove('drop-target');
  });
  document.addEventListener('drop', event => {
    const files = event.dataTransfer?.files;
    if (!files?.length) return;
    // Runs before the place is checked, or the browser would open a file dropped elsewhere.
    event.preventDefault();
    area.classList.remove('drop-target');
    if (isInside(event)) drop([...files]);
  });
}
