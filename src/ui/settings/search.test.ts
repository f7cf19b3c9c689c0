import { expect, test } from 'vitest';
import { searchSettings, settingsIndex, settingsSlug } from './search';
import type { SettingsPage } from './settingsPage';

const page = (title: string, contents: SettingsPage['contents'], words?: string): SettingsPage => ({
  title,
  contents,
  words,
  summary: () => '',
  Body: () => null,
});
const devices = page('Signed-in devices', [], 'sessions logins');
const about = page('Updates & about', [
  { label: 'What’s new', words: 'changes' },
  { label: 'Only on Wi-Fi' },
]);
const images = page('Images & files', [
  { label: 'Clear downloaded images', words: 'café' },
  { label: 'Clear images you sent' },
]);
const index = settingsIndex([page('Account & security', [devices]), images, about]);

test.each([
  ["what's new", ['What’s new']],
  ['WHATS  new ', ['What’s new']],
  ['wi-fi', ['Only on Wi-Fi']],
  ['cafe', ['Clear downloaded images']],
  ['clear sent', ['Clear images you sent']],
  ['files', ['Clear downloaded images', 'Clear images you sent']],
  ['status', ['Set a custom status']],
  ['logins', ['Signed-in devices']],
  ['  ', []],
  ['’', []],
  ['clear wi-fi', []],
])('"%s" finds the rows that hold each of its words, in the order of the tab', (query, labels) => {
  expect(searchSettings(index, query).map(({ label }) => label)).toEqual(labels);
});

test('a hit opens the page it names, or else the page that holds its row', () => {
  const open = (query: string) => searchSettings(index, query).map(({ place, page }) => [place, page]);
  expect(open('logins')).toEqual([['Account & security', devices]]);
  expect(open('new')).toEqual([['Updates & about', about]]);
  expect(open('mood')).toEqual([['You', undefined]]);
  expect(['What’s new', 'Busy — notifications paused'].map(settingsSlug)).toEqual([
    'whats-new',
    'busy-notifications-paused',
  ]);
});
