// Drafts live in the memory of one window. These go with the person when another window takes its place.

import { secureStore } from '../../platform/secureStore';
import { createStoreCell, UNREADABLE } from '../../state/storeCell';
import { type DraftKey, handBack, type WrittenDraft, writtenDrafts } from '../../state/stores/drafts';
import { secureTokenStore } from '../../state/stores/secureTokenStore';
import { isObject, jsonObject } from '../../vocabulary/jsonObject';

const cell = createStoreCell(secureStore, 'rozerivu.drafts.v1');

const isWrittenDraft = (value: unknown): value is WrittenDraft =>
  isObject(value) &&
  typeof value.key === 'string' &&
  typeof value.text === 'string' &&
  Array.isArray(value.picked);

/** To be called when the composers have closed. */
export async function carryDrafts(): Promise<void> {
  const drafts = writtenDrafts();
  // Another window may have signed out while this one slept, and what it wrote went with the account.
  const signedOut = await secureTokenStore.getToken().then(
    (token) => !token,
    () => false,
  );
  if (drafts.length > 0 && !signedOut) await cell.write(JSON.stringify(drafts));
}

/** Deletes the stored copy. */
export const forgetCarriedDrafts = async (): Promise<void> => void (await cell.delete());

/** To be called when it is known whose drafts are wanted; those of anybody else are gone after it. */
export async function takeCarriedDrafts(): Promise<void> {
  const stored = await cell.inTurn(async ({ read, delete: forget }) => {
    const text = await read();
    if (text !== null) await forget();
    return text === UNREADABLE ? null : text;
  });
  const drafts = jsonObject(stored);
  if (!Array.isArray(drafts)) return;
  for (const { key, text, picked } of drafts.filter(isWrittenDraft)) {
    handBack(
      key as DraftKey,
      { text, picked, tray: [], retention: null, uploadError: null, uploadRefusal: null },
      () => {},
    );
  }
}
