import { createHash } from 'node:crypto';
import { withoutEndSlash } from '../../../shared/addresses.ts';
import type { ModelInfo } from '../types.ts';

/**
 * A mark for a model where it is served: the same one may be served differently elsewhere. It stands in conversations,
 * and gives neither address nor model away.
 */
export function servicePlace({ protocol = 'openai', baseUrl, remote, id }: ModelInfo): string {
  const place = [protocol, withoutEndSlash(baseUrl), remote ?? id].join('\0');
  return createHash('sha256').update(place).digest('base64url').slice(0, 12);
}
