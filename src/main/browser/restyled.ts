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
    const own = link.getAttribute('href');
    const anew = own.trim().split('#')[0] + '#${Date.now()}';
    // What a script has switched off stays so.
    const isOff = link.sheet?.disabled;
    const load = (address, then) => {
      link.addEventListener('load', () => { if (isOff) link.sheet.disabled = true; then?.(); }, { once: true });
      link.setAttribute('href', address);
    };
    // Scripts know it by its own address. Put back at once, the page would be bare for a moment.
    const putBack = () => { if (link.getAttribute('href') === anew) load(own); };
    load(anew, () => setTimeout(putBack, 300));
  }
  return links.length > 0;
})()`;
