/** The element of the page's own markup with that id. */
export function requireElement<T extends HTMLElement = HTMLElement>(id: string): T {
  const element = document.getElementById(id);
  if (!element) throw new Error(`missing #${id}`);
  return element as T;
}

export function makeElement<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className = '',
  text = '',
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  if (text) element.textContent = text;
  return element;
}

export function makeButton(className: string, text: string, action: () => void): HTMLButtonElement {
  const button = makeElement('button', className, text);
  button.type = 'button';
  button.addEventListener('click', action);
  return button;
}

const svgSpace = 'http://www.w3.org/2000/svg';

export function makeSvg<K extends keyof SVGElementTagNameMap>(
  tag: K,
  attributes: { [name: string]: string | number },
  ...children: Node[]
): SVGElementTagNameMap[K] {
  const element = document.createElementNS(svgSpace, tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  element.append(...children);
  return element;
}

/** True for a key that puts a character into a text, or what was copied. */
export function isWriting(event: KeyboardEvent): boolean {
  const { key, code, ctrlKey, altKey, metaKey } = event;
  if (isComposing(event)) return true;
  return !altKey && !metaKey && (ctrlKey ? code === 'KeyV' : key.length === 1 && key !== ' ');
}

/** True while an input method composes: its keys belong to the word being written, never to us. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}
