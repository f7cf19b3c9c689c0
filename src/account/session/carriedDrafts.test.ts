import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { DraftStore, textDraft } from '../../state/stores/drafts';
import { createCarriedDrafts } from './carriedDrafts';

test('drafts that can’t be read at the start are not overwritten, and come back once they can', async () => {
  const aside = [{ text: 'Set aside by an earlier version', picked: [] }];
  const store = createFakeSecureStore({
    'rozerivu.sessionToken': 'secret',
    'rozerivu.drafts.v1': JSON.stringify([{ key: 'me|dm:ann', text: 'Half a sentence', picked: [], aside }]),
  });
  const drafts = new DraftStore(createFakeClock());
  const carried = createCarriedDrafts(store, drafts);
  drafts.resetDraftsForAccount('me');
  store.broken = true;
  await carried.take('me');
  drafts.stashDraft('me|dm:ann', textDraft({ text: 'N', picked: [] }));
  await carried.save();
  store.broken = false;
  expect([drafts.peekDraft('me|dm:ann')?.text, await carried.holdsUntaken()]).toEqual(['N', true]);
  await carried.save();
  const all = { text: 'N\nHalf a sentence\nSet aside by an earlier version' };
  expect(drafts.peekDraft('me|dm:ann')).toMatchObject(all);
  expect(JSON.parse((await store.get('rozerivu.drafts.v1'))!)).toMatchObject([all]);
});
