import { expect, test } from 'vitest';
import type { FoundMessage, SearchHit } from '../../../gateway/chats/searchSync';
import { type ConversationRef, placeOfRef } from '../../../vocabulary/chat/places';
import {
  groupSearchHits,
  type SearchNames,
  searchAuthorName,
  searchRows,
  searchScreenNote,
  searchSnippet,
} from './searchRows';

const member = (userId: string, displayName: string) => ({
  userId,
  displayName,
  discriminator: '0001',
  status: 'online' as const,
  lastSeen: null,
  customStatus: null,
});
const names: SearchNames = {
  selfId: 'me',
  friends: [{ userId: 'ann', displayName: 'Ann' }],
  groups: new Map([['g', { name: '', members: [member('me', 'Me'), member('ben', 'Ben')] }]]),
  communities: new Map([
    ['c', { name: 'Harbour', channels: [{ id: 'x', name: 'general', kind: 'text', position: 0 }] }],
  ]),
  communityRosters: new Map([['c', new Map([['cat', { displayName: 'Cat' }]])]]),
  blockedIds: new Set(),
};
let count = 0;
const hit = (ref: ConversationRef, fromId = 'ann', more: Partial<FoundMessage> = {}): SearchHit => ({
  place: placeOfRef(ref, more.communityId),
  messageId: `${++count}`,
  fromId,
  body: 'text',
  ts: 0,
  ...more,
});

test('hits are grouped by conversation, and unknown names get a substitute', () => {
  const inHarbour = { communityId: 'c' };
  const groups = groupSearchHits(
    [
      hit('dm:ann'),
      hit('group:g', 'ben'),
      hit('dm:ann', 'me'),
      hit('chan:x', 'cat', inHarbour),
      hit('chan:y', 'dan', inHarbour),
      hit('chan:z', 'cat'),
      hit('dm:gone', 'gone'),
      hit('group:gone', 'ben', { fromKind: 'bot' }),
    ],
    names,
  );
  const shown = groups.map(({ label, tag, hits }) => [
    label,
    tag,
    hits.map((each) => searchAuthorName(each, names)).join(),
  ]);
  expect(shown).toEqual([
    ['Ann', 'dm:ann', 'Ann,You'],
    ['Ben', 'group:g', 'Ben'],
    ['Harbour › general', 'channel:c:x', 'Cat'],
    ['Harbour › channel', null, 'Someone'],
    ['Channel', null, 'Someone'],
    ['Direct message', null, 'Someone'],
    ['Group', null, 'Bot'],
  ]);
  expect(
    searchRows(groups)
      .slice(0, 4)
      .map((row) => row.kind),
  ).toEqual(['head', 'hit', 'hit', 'head']);
});

const a = (length: number) => 'a'.repeat(length);
test.each([
  [`${a(48)}Boat${a(120)}`, 'boat', [a(48), 'Boat', a(120)]],
  [`${a(60)}boat${a(130)}`, 'BOAT', [`…${a(48)}`, 'boat', `${a(120)}…`]],
  [a(200), 'boat', [a(160), '', '']],
  ['1+1 (one)?', '1 (', ['1+', '1 (', 'one)?']],
  // Letters that get longer in lower case, and emoji where the text is cut.
  ['İİİ boat', 'boat', ['İİİ ', 'boat', '']],
  [`😀${a(47)}boat${a(119)}😀`, 'boat', [`😀${a(47)}`, 'boat', `${a(119)}…`]],
  [`${a(159)}😀`, 'boat', [a(159), '', '']],
])('the snippet of %j for the query %j', (body, query, expected) => {
  const { before, match, after } = searchSnippet(body, query);
  expect([before, match, after]).toEqual(expected);
});

test('the line above the hits says what to do or what is missing', () => {
  const done = { draft: 'boat', status: 'done', results: [], truncated: false, settled: 'boat' } as const;
  const found = [hit('dm:ann')];
  const notes = [
    { ...done, draft: ' b ' },
    { ...done, status: 'idle' as const, draft: '' },
    { ...done, status: 'unreachable' as const },
    done,
    { ...done, truncated: true },
    { ...done, results: found, truncated: true },
    { ...done, results: found },
  ].map(searchScreenNote);
  expect(notes).toEqual([
    expect.stringMatching(/^Keep typing .* 2 characters/),
    expect.stringMatching(/^Search across/),
    null,
    'No messages match “boat”.',
    expect.stringMatching(/^No matches found, but/),
    expect.stringMatching(/^Results may be incomplete/),
    null,
  ]);
});
