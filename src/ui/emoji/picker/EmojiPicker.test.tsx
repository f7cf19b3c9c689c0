import { View } from 'react-native';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { EMOJIS_BY_GROUP } from '../catalogue';
import { EmojiPicker } from './EmojiPicker';
import { EmojiSearchStrip } from './EmojiSearchStrip';
import { bumpEmojiRecent, setEmojiSkinTone } from './emojiStore';

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

beforeEach(() => void setEmojiSkinTone(0));

test('the skin tone button does not move after the first frame', async () => {
  const places = new Set<number>();
  const note = () => {
    const button = document.querySelector('[aria-label^="Skin tone"]');
    if (button) places.add(button.getBoundingClientRect().left);
  };
  const changes = new MutationObserver(note);
  changes.observe(document.body, { childList: true, subtree: true });
  await render(
    <View style={{ height: 400 }}>
      <EmojiPicker onPick={() => {}} />
    </View>,
  );
  await expect.element(button('Symbols')).toBeVisible();
  note();
  changes.disconnect();
  expect(places.size).toBe(1);
});

test('a picker that opens again shows no spinner first', async () => {
  const open = () => render(<EmojiPicker onPick={() => {}} />);
  const first = await open();
  await expect.element(button('Symbols')).toBeVisible();
  await first.unmount();
  const waited = vi.fn();
  const changes = new MutationObserver(() => {
    if (document.querySelector('[role="progressbar"]')) waited();
  });
  changes.observe(document.body, { childList: true, subtree: true });
  await open();
  await expect.element(button('Symbols')).toBeVisible();
  changes.disconnect();
  expect(waited).not.toHaveBeenCalled();
});

test('the picker draws what is in view, and a tab brings its group there', async () => {
  bumpEmojiRecent('🎉');
  const { container } = await render(
    <View style={{ height: 400 }}>
      <EmojiPicker onPick={() => {}} />
    </View>,
  );
  const heading = (name: string) => page.getByRole('heading', { name });
  await expect.element(heading('Frequently used')).toBeInViewport();
  await button('Flags').click();
  const lastFlag = EMOJIS_BY_GROUP.at(-1)!.at(-1)!;
  await expect.element(heading('Flags')).toBeInViewport();
  await expect.element(button('checkered flag')).toBeInViewport();
  expect(container.querySelectorAll('button').length).toBeLessThan(300);
  // Scrolling on draws the last emoji, too.
  const scroller = [...container.querySelectorAll('div')].find(
    (view) => getComputedStyle(view).overflowY === 'auto' && view.contains(heading('Flags').element()),
  );
  scroller!.scrollTop = scroller!.scrollHeight;
  await expect.element(page.getByText(lastFlag.char, { exact: true })).toBeInViewport();
});

test('every emoji is picked in the chosen skin tone', async () => {
  const onPick = vi.fn();
  await render(
    <View style={{ height: 600 }}>
      <EmojiPicker onPick={onPick} />
    </View>,
  );
  await button('Skin tone: Default').click();
  await page.getByRole('radio', { name: 'Skin tone: Dark' }).click();
  await expect.element(button('Skin tone: Dark')).toHaveAttribute('aria-expanded', 'false');
  const search = page.getByPlaceholder('Search emoji');
  await search.fill(' +1 ');
  await expect.element(page.getByRole('heading')).toHaveTextContent('Results for "+1"');
  await page.getByText('👍🏿').click();
  expect(onPick.mock.calls).toEqual([['👍🏿']]);
  await search.fill('no such thing');
  await expect.element(page.getByText('No emoji found.')).toBeVisible();
  await button('Clear search').click();
  await expect.element(button('Food & drink')).toBeVisible();
});

test('the search above the keyboard keeps the focus while emoji are picked', async () => {
  const onPick = vi.fn();
  await render(<EmojiSearchStrip onPick={onPick} onBack={() => {}} />);
  const input = page.getByTestId('emoji-search-input');
  await input.fill('tada');
  await expect.element(page.getByRole('group', { name: '1 emoji found' })).toBeVisible();
  await page.getByText('🎉').click();
  expect(onPick).toHaveBeenCalledWith('🎉');
  await expect.element(input).toHaveFocus();
});

test('the search above the keyboard takes one line on a phone on its side, and fits a very narrow screen', async () => {
  onTestFinished(() => page.viewport(414, 896));
  await render(<EmojiSearchStrip onPick={() => {}} onBack={() => {}} />);
  await page.viewport(915, 190);
  expect(page.getByTestId('emoji-search-strip').element().clientHeight).toBeLessThan(70);
  await page.viewport(206, 457);
  expect(page.getByTestId('emoji-search-back').element().getBoundingClientRect().left).toBeGreaterThan(0);
});

test('on a narrow screen the tabs take two lines instead of overlapping', async () => {
  await page.viewport(206, 457);
  onTestFinished(() => page.viewport(414, 896));
  await render(
    <View style={{ height: 400 }}>
      <EmojiPicker showSearch={false} onSearch={() => {}} onPick={() => {}} />
    </View>,
  );
  const names = ['Smileys & emotion', 'Symbols', 'Flags', /^Skin tone/];
  for (const name of names) {
    await expect.element(button(name)).toBeInViewport({ ratio: 1 });
    const { scrollWidth, clientWidth } = button(name).element();
    expect(scrollWidth).toBe(clientWidth);
  }
});
