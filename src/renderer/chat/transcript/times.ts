/** How long something took, in Korean: tenths of a second under a minute. */
export function elapsedText(ms: number): string {
  if (ms < 60_000) return `${(Math.floor(ms / 100) / 10).toFixed(1)}초`;
  const { hours, minutes, seconds } = clockParts(Math.floor(ms / 1000));
  return `${hours > 0 ? `${hours}시간 ` : ''}${minutes}분 ${seconds}초`;
}

/** The time a tool took, or null where it is not worth telling. */
export function toolTimeText(ms: number | undefined): string | null {
  return ms !== undefined && Number.isFinite(ms) && ms >= 100 ? elapsedText(ms) : null;
}

/** The summary of a thinking block. */
export function thinkingLabel(seconds: number | null, live = false): string {
  if (live) return '생각하는 중…';
  if (seconds === null || seconds < 1) return '생각 과정';
  const parts = clockParts(Math.floor(seconds));
  if (parts.hours > 0) return `생각 과정 · ${parts.hours}시간 ${parts.minutes}분`;
  if (parts.minutes === 0) return `생각 과정 · ${parts.seconds}초`;
  return `생각 과정 · ${parts.minutes}분${parts.seconds > 0 ? ` ${parts.seconds}초` : ''}`;
}

function clockParts(seconds: number) {
  return {
    hours: Math.floor(seconds / 3600),
    minutes: Math.floor((seconds % 3600) / 60),
    seconds: seconds % 60,
  };
}
