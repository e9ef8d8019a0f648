/**
 * A script that loads a changed style anew in its place. It tells whether that is enough: a link of the page leads to
 * the style, and there is no frame that may have the same one and lies out of reach. A page in which the user has done
 * nothing it leaves alone, and says "untouched": that one can come anew, with all that its scripts draw. A page can make
 * it say and do something else, but only to itself.
 */
export const restyled = (address: string): string => `(() => {
  const isUsed = navigator.userActivation.hasBeenActive
    // The browser has filled in again what was typed there before.
    || performance.getEntriesByType('navigation')[0]?.type === 'back_forward'
    // Loaded anew, no part comes back to its place, and a page that grows as it loads does not either.
    || [...document.querySelectorAll('*')].some(part => part.scrollTop || part.scrollLeft);
  // Until it has been read, nobody can say how far it was scrolled before.
  if (!isUsed && document.readyState !== 'loading') return 'untouched';
  const fileAt = address => decodeURIComponent(address.replace(/[?#].*/, '')).toLowerCase();
  if ([...document.querySelectorAll('iframe')].some(({ src }) => !/^https?:/.test(src))) return false;
  const links = [...document.querySelectorAll('link[rel~=stylesheet]')]
    .filter(({ href }) => fileAt(href) === fileAt(${JSON.stringify(address)}));
  for (const link of links) {
    const own = link.getAttribute('href').split('#')[0];
    const anew = own.trim() + '#${Date.now()}';
    // What a script has switched off stays so.
    const isOff = link.sheet?.disabled;
    const load = (address, then) => {
      link.addEventListener('load', () => { if (isOff) link.sheet.disabled = true; then?.(); }, { once: true });
      link.setAttribute('href', address);
    };
    // Scripts know it by its own address. Put back at once, the page would be bare for a moment.
    const putBack = () => {
      // As long as the page still loads, that one gives the old style.
      if (document.readyState !== 'complete') setTimeout(putBack, 300);
      else if (link.getAttribute('href') === anew) load(own);
    };
    load(anew, () => setTimeout(putBack, 300));
  }
  return links.length > 0;
})()`;
