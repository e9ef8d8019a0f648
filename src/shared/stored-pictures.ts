import type { ImageMediaType } from './messages/fields.ts';
import { isSessionId } from './session-id.ts';

export type PictureName = {
  session: string;
  /** Counts the pictures of the conversation from 1. */
  number: number;
};

/** A picture of a stored conversation: the page has its name, and asks for it when it comes into sight. */
export type StoredPicture = PictureName & {
  /** The record that holds it: when a session was cleared, the same number names another picture. */
  record: string;
  mediaType: ImageMediaType;
  /** As its first bytes tell; absent where they tell nothing. */
  width?: number;
  height?: number;
};

const folder = '/picture/';

/** On the page's own origin. */
export const pictureAddress = ({ session, number, record }: StoredPicture): string =>
  `${folder}${session}/${number}?${encodeURIComponent(record)}`;

/** Which picture the path of an address names. Null when it names none. */
export function pictureAt(pathname: string): PictureName | null {
  if (!pathname.startsWith(folder)) return null;
  const [session, number = '', ...more] = pathname.slice(folder.length).split('/');
  if (!isSessionId(session) || !/^[1-9]\d{0,5}$/.test(number) || more.length > 0) return null;
  return { session, number: Number(number) };
}
