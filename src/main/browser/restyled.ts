/**
 * A script that loads a changed style anew in its place. It tells whether that is enough: a link of the page leads to
 * the style, and there is no frame that may have the same one and lies out of reach. A page in which the user has done
 * nothing it leaves alone, and says "untouched": that one can come anew, with all that its scripts draw. A page can make
 * it say and do something else, but only to itself.
 */
export const restyled = (address: string): string => `(() => {
  // A link hands the flag on to the page that it leads to. Frames count for themselves what is done there.
  const isUsed = navigator.userActivation.hasBeenActive && (frames.length > 0
    || ['pointerdown', 'keydown', 'input'].some(type => performance.eventCounts.get(type) > 0));
  // The browser has filled in again what was typed there before.
  const isBack = performance.getEntriesByType('navigation')[0]?.type === 'back_forward';
  // How far the page itself is scrolled outlasts a reload, but not a second one while it is still being read.
  const isScrolled = [...document.querySelectorAll('*')]
    .some(part => part !== document.scrollingElement && (part.scrollTop || part.scrollLeft));
  if (!isUsed && !isBack && !isScrolled && document.readyState !== 'loading') return 'untouched';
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
