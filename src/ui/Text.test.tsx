import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { emojiChildren, Text } from './Text';

test('leaves children without emoji as they are', () => {
  const list = ['It’s ', 7, <Text key="b">bold</Text>, ' o’clock'];
  expect(emojiChildren(list)).toBe(list);
  expect(emojiChildren('plain')).toBe('plain');
});

test('draws emoji in the colour font and the rest in the font around', async () => {
  const { container } = await render(
    <Text style={{ fontFamily: 'monospace', fontSize: 30 }}>
      Hi {'\u{1F44B}\u{1F3FD} there'} {3}
    </Text>,
  );
  const text = container.firstElementChild as HTMLElement;
  expect(text.textContent).toBe('Hi \u{1F44B}\u{1F3FD} there 3');
  const emoji = [...text.children].map((child) => [child.textContent, getComputedStyle(child).fontFamily]);
  expect(emoji).toEqual([['\u{1F44B}\u{1F3FD}', 'NotoColorEmoji']]);
  expect(getComputedStyle(text.children[0]!).fontSize).toBe('30px');
  expect([...document.fonts].some((font) => font.family.includes('NotoColorEmoji'))).toBe(true);
});

test('keeps a name that reads from the right beside the picture that it belongs to', async () => {
  const { container } = await render(
    <View style={{ width: 300 }}>
      <Text numberOfLines={1}>نور</Text>
      <Text numberOfLines={2}>نور</Text>
      <Text numberOfLines={1} style={{ textAlign: 'center' }}>
        نور
      </Text>
    </View>,
  );
  const startsAt = [...container.querySelectorAll('[dir]')].map((line) => {
    const letters = document.createRange();
    letters.selectNodeContents(line);
    return Math.round(letters.getBoundingClientRect().left - line.getBoundingClientRect().left);
  });
  expect(startsAt.slice(0, 2)).toEqual([0, 0]);
  expect(startsAt[2]).toBeGreaterThan(50);
});
