/**
 * A script that loads a changed style anew in its place. It tells whether that is enough: a link of the page leads to
 * the style, and there is no frame that may have the same one and lies out of reach. A page can make it say and do
 * something else, but only to itself.
 */
export const restyled = (address: string): string => `(() => {
  const fileAt = address => decodeURIComponent(address.replace(/[?#].*/, '')).toLowerCase();
  if ([...document.querySelectorAll('iframe')].some(({ src }) => !/^https?:/.test(src))) return false;
  const links = [...document.querySelectorAll('link[rel~=stylesheet]')]
    .filter(({ href }) => fileAt(href) === fileAt(${JSON.stringify(address)}));
  for (const link of links) {
    // What a script has switched off stays so.
    if (link.sheet?.disabled)
      link.addEventListener('load', () => { link.sheet.disabled = true; }, { once: true });
    link.href = link.getAttribute('href').trim().split('#')[0] + '#${Date.now()}';
  }
  return links.length > 0;
})()`;
