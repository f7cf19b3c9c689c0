// The names under which the vault stores things. An id may hold any character; a phone's secure store takes letters,
// digits, ".", "-" and "_" alone, and a dot inside an id must not pass for the one between two ids.

const inKey = (id: string): string =>
  id.replace(/[^\w-]/g, (unit) => `..${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);

const fromKey = (text: string): string =>
  text.replace(/\.\.([0-9a-f]{4})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

const ACCOUNT = 'acct.';

export const accountKey = (userId: string): string => ACCOUNT + inKey(userId);

/** Whose record lies under a key; null for everything else that is stored. */
export const accountInKey = (key: string): string | null =>
  key.startsWith(ACCOUNT) ? fromKey(key.slice(ACCOUNT.length)) : null;

/** The key of a mark that this phone once knew an identity of the account. The mark is never deleted. */
export const heldKey = (userId: string): string => `held.${inKey(userId)}`;

export const pinKey = (userId: string, contactId: string): string =>
  `pin.${inKey(userId)}.${inKey(contactId)}`;
