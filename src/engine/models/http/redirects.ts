/** Each service has a name of its own for them. */
const holdsCredentials = /auth|key|token|secret|cookie/i;
const maxRedirects = 10;

/**
 * A fetch that follows redirects itself, because the platform's drops only some credentials on the way to
 * another server. Of a `Request` it takes the address alone: everything else comes from the options.
 */
export function fetchFollowingRedirects(fetchImpl: typeof fetch = fetch): typeof fetch {
  return async (input, init = {}) => {
    let target = new URL(input instanceof Request ? input.url : input);
    const { origin, username, password } = target;
    if (username || password) throw new Error('the address must not hold a user name or a password');
    let method = (init.method ?? 'GET').toUpperCase();
    let body = init.body;
    const headers = plainHeaders(init.headers);

    for (let followed = 0; ; followed += 1) {
      const response = await fetchImpl(target.href, {
        ...init,
        method,
        body,
        headers: { ...headers },
        redirect: 'manual',
      });
      const { status } = response;
      const location = response.headers.get('location');
      if (status < 300 || status > 399 || status === 304 || !location) return response;
      if (followed === maxRedirects) throw new Error('fetch failed: too many redirects');

      await response.body?.cancel().catch(() => {});
      target = new URL(location, target);
      if (status === 303 || ((status === 301 || status === 302) && method === 'POST')) {
        if (method !== 'HEAD') method = 'GET';
        body = undefined;
        delete headers['content-type'];
        delete headers['content-length'];
      }
      if (target.origin === origin) continue;
      for (const name of Object.keys(headers)) if (holdsCredentials.test(name)) delete headers[name];
    }
  };
}

/** The platform's own failure repeats the value, which may be a key, and would end in the transcript. */
function plainHeaders(headers: RequestInit['headers']): { [name: string]: string } {
  try {
    return Object.fromEntries(new Headers(headers));
  } catch {
    throw new Error('the key or another header has a character that HTTP cannot carry');
  }
}
