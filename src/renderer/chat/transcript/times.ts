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
  return seconds === null || seconds < 1 ? '생각 과정' : `생각 과정 · ${durationText(seconds)}`;
}

/** A time in its two largest units. */
export function durationText(time: number): string {
  const { hours, minutes, seconds } = clockParts(Math.floor(time));
  if (hours > 0) return `${hours}시간 ${minutes}분`;
  if (minutes === 0) return `${seconds}초`;
  return `${minutes}분${seconds > 0 ? ` ${seconds}초` : ''}`;
}

function clockParts(seconds: number) {
  return {
    hours: Math.floor(seconds / 3600),
    minutes: Math.floor((seconds % 3600) / 60),
    seconds: seconds % 60,
  };
}
