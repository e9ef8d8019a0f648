/** Runs in the page: where the copied conversation breaks or joins what stands on the screen. */
export function miscopiedLines(): string[] {
  const transcript = document.querySelector('.transcript')!;
  document.getSelection()!.selectAllChildren(transcript);
  const clipboardData = new DataTransfer();
  document.dispatchEvent(new ClipboardEvent('copy', { clipboardData, cancelable: true }));
  const copied = clipboardData.getData('text/plain');
  const wrong: string[] = [];
  const texts = document.createTreeWalker(transcript, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  let at = 0;
  let before: { text: string; bottom: number; block: Element } | null = null;
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const text = node.textContent!.trim();
    range.selectNodeContents(node);
    let { top, bottom, width } = range.getBoundingClientRect();
    const gap = /^\s*/.exec(copied.slice(at))![0];
    // What is there to be pressed, or counts lines, is left out.
    if (!text || width === 0 || !copied.startsWith(text, at + gap.length)) continue;
    at += gap.length + text.length;
    // A path stands in two parts.
    let block = node.parentElement!.closest('.path') ?? node.parentElement!;
    while (getComputedStyle(block).display === 'inline') block = block.parentElement!;
    // What a box cuts off stands beside nothing.
    for (let box = block; box !== transcript; box = box.parentElement!)
      bottom = Math.min(bottom, box.getBoundingClientRect().bottom);
    const isOneLine = before && (block === before.block || top < before.bottom - 4);
    const isJoined = gap === '' && block !== before?.block;
    if (before && (isOneLine === gap.includes('\n') || isJoined))
      wrong.push(before.text.slice(-20) + gap + text.slice(0, 20));
    before = { text, bottom, block };
  }
  const rest = copied.slice(at).trim();
  return rest || at === 0 ? [...wrong, `not seen: ${rest.slice(0, 60)}`] : wrong;
}
