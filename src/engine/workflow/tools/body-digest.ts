import { sha256Digest } from '../pack/digest.ts';

/** Equal for two bodies that differ only in their line ends, or in how many stand behind the last line. */
export const issueBodyDigest = (body: string): string =>
  sha256Digest(body.replace(/\r\n?/g, '\n').replace(/(?<!\n)\n+$/, ''));
