const instruction = /\breply_to "([^"]+)", to (\{.*?\}),(?:.*"hop":(\d+))?/g;

/** How the requests in a prompt are to be answered, as a model reads it there. */
export const requestsIn = (prompt: string) =>
  [...prompt.matchAll(instruction)].map(([, requestId, to, hop]) => ({
    requestId: requestId!,
    to: JSON.parse(to!) as { [key: string]: unknown },
    ...(hop ? { hop: Number(hop) } : {}),
  }));
