import type { PageRequest, PageRequestType } from '../shared/messages/page-requests.ts';

/** How a room answers its own kinds of requests. The controller joins them; a missing kind does not compile. */
export type Answers<K extends PageRequestType> = { [T in K]: (request: PageRequest<T>) => void };
