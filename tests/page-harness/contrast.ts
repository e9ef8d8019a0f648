/** Runs in the page: every visible text that stands out less than 4.5 to 1 from what is behind it. */
export function weakTexts(): string[] {
  type Colour = [red: number, green: number, blue: number, alpha: number];
  const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;
  // Painting one pixel makes the canvas turn a computed colour string into bytes; alpha is scaled
  // to 0–1 while the channels stay 0–255.
  const parse = (colour: string): Colour => {
    // Without clearing, a translucent fill would blend with the colour parsed before it.
    context.clearRect(0, 0, 1, 1);
    context.fillStyle = colour;
    context.fillRect(0, 0, 1, 1);
    const [red, green, blue, alpha] = context.getImageData(0, 0, 1, 1).data;
    return [red!, green!, blue!, alpha! / 255];
  };
  // Takes `below` as opaque, so the result is too: black at alpha 0.5 over white gives 127.5 per
  // channel.
  const over = (top: Colour, below: Colour): Colour => {
    const mix = (at: 0 | 1 | 2) => top[at] * top[3] + below[at] * (1 - top[3]);
    return [mix(0), mix(1), mix(2), 1];
  };
  const light = ([red, green, blue]: Colour): number => {
    const linear = (value: number) =>
      value / 255 <= 0.04045 ? value / 255 / 12.92 : ((value / 255 + 0.055) / 1.055) ** 2.4;
    return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
  };
  // Climbs the parents until a background is opaque, then blends the translucent ones back down;
  // past the root it counts as white.
  const ground = (element: Element | null): Colour => {
    if (!element) return [255, 255, 255, 1];
    const own = parse(getComputedStyle(element).backgroundColor);
    return own[3] === 1 ? own : over(own, ground(element.parentElement));
  };
  // Opacity is not inherited but compounds, so 0.5 inside 0.5 shows at 0.25.
  const opacity = (element: Element | null): number =>
    element ? Number(getComputedStyle(element).opacity) * opacity(element.parentElement) : 1;

  // Texts that give the same message are reported once.
  const weak = new Set<string>();
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const element = node.parentElement!;
    if (!node.textContent?.trim() || !element.checkVisibility({ opacityProperty: true })) continue;
    if (element.closest('button:disabled')) continue;
    const behind = ground(element);
    const [red, green, blue, alpha] = parse(getComputedStyle(element).color);
    const shown = over([red, green, blue, alpha * opacity(element)], behind);
    // Sorting by luminance keeps the ratio at 1 or more, whichever side is lighter; black on white
    // gives 1.05 / 0.05 = 21.
    const [dark, bright] = [light(shown), light(behind)].sort((a, b) => a - b);
    const contrast = (bright! + 0.05) / (dark! + 0.05);
    if (contrast < 4.5)
      weak.add(
        `${contrast.toFixed(1)} ${element.className || element.tagName}: ${node.textContent.trim().slice(0, 30)}`,
      );
  }
  return [...weak];
}
