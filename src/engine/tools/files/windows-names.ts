const devices = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9¹²³])(?=\.|$)/i;

/**
 * The first name on an absolute path that Windows gives no file, or null. Node would make such a file all the same,
 * and then neither Explorer nor git could open or delete it; what follows a ":" would lie hidden in another file.
 */
export function unusableWindowsName(path: string): string | null {
  const [first = '', ...names] = path.split(/[\\/]/);
  const below = /^[a-z]:$/i.test(first) ? names : names.filter(name => !/^(?:[.?]|[a-z]:)$/i.test(name));
  return below.find(name => devices.test(name) || /[. ]$|[<>:"|?*]/.test(name)) ?? null;
}
