/*
 * Writes what is known of a model as short text and reads the numbers typed for one. The builders
 * for table and account rows collect parts, drop the empty ones and join the rest with ' · '. The
 * parsers return a value or throw an Error whose message is meant for the user.
 */
import type { ModelsTabView, ModelTableRow, ProbedModel } from '../../../shared/messages/views.ts';
import { leastTokens } from '../../../shared/settings/schema.ts';
import { formatTokens } from '../../chat/status/formats.ts';

export function visionLabel(vision: boolean | null): string {
  if (vision === null) return '이미지 모름(보냄)';
  return vision ? '이미지 받음' : '이미지 안 받음';
}

const contextText = (size: number | null) => (size === null ? 'ctx 모름' : `ctx ${formatTokens(size)}`);

/** What is known of a row of the user's own table. */
export function modelDetailText(row: ModelTableRow): string {
  const { contextWindow, detected, autoCompactTokens, vision, foundVision, pricing } = row;
  // Used only where a detected size stands in for an unset context window, as in `ctx 4K
  // (/api/ps)`.
  const source = detected?.source === 'ollamaLoaded' ? '/api/ps' : '/api/show';
  // What the server found counts only while the row itself says nothing.
  const isFound = vision === null && foundVision !== null;
  return [
    contextWindow === null && detected
      ? `${contextText(detected.size)} (${source})`
      : contextText(contextWindow),
    autoCompactTokens && `압축 ${formatTokens(autoCompactTokens)}`,
    isFound ? `${visionLabel(foundVision)} (서버)` : visionLabel(vision),
    pricing && `$${pricing.in} / $${pricing.out} (100만 토큰)`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function accountModelText({ contextWindow, vision, remote }: ModelsTabView['signIn'][number]): string {
  const parts = [contextText(contextWindow), visionLabel(vision), remote && `서버 이름 ${remote}`];
  return parts.filter(Boolean).join(' · ');
}

export const probedModelText = ({ id, contextWindow }: ProbedModel): string =>
  contextWindow === null ? id : `${id} (${contextText(contextWindow)})`;

/** Null for an empty text and for zero. */
export function parsePositiveInt(text: string, name: string): number | null {
  const digits = text.trim();
  // Digits alone rule out '-1' and '1e5'; empty text passes, as `Number('')` is 0 and ends as
  // null.
  if (!/^\d*$/.test(digits)) throw new Error(`${name}은 0 이상의 정수여야 합니다`);
  const tokens = Number(digits);
  if (tokens > 0 && tokens < leastTokens) throw new Error(`${name}: 1,000 이상이어야 합니다`);
  return tokens || null;
}

/** Dollars for a million tokens. */
export function parsePrice(text: string): number {
  const price = Number(text.trim());
  // 'free' gives NaN and 'Infinity' is not finite, so both fail here, while empty text is 0 and
  // '1e5' is allowed.
  if (!Number.isFinite(price) || price < 0) throw new Error('가격은 0 이상의 숫자여야 합니다');
  if (price >= 1_000_000) throw new Error('가격은 1,000,000보다 작아야 합니다');
  return price;
}
