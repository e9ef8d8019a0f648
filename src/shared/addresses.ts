/** Where the outside services are when the settings name no other address. */
export const anthropicOrigin = 'https://api.anthropic.com';
export const openAiOrigin = 'https://api.openai.com';
/** In digits: Ollama listens on IPv4 only, and "localhost" may mean IPv6 first. */
export const ollamaOrigin = 'http://127.0.0.1:11434';
export const langfuseAddress = 'http://localhost:3000';

export const braveSearchOrigin = 'https://api.search.brave.com';
export const braveSignUpPage = 'https://brave.com/search/api/';
export const tavilyOrigin = 'https://api.tavily.com';
export const tavilySignUpPage = 'https://app.tavily.com';

/** For comparing addresses only: a path may tell upper from lower case. */
export function normalizeBaseUrl(address: string): string {
  return withoutEndSlash(address).toLowerCase();
}

export function withoutEndSlash(address: string): string {
  return address.trim().replace(/\/+$/, '');
}
