import { View } from 'react-native';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page } from 'vitest/browser';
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

test.each(['he-IL', 'ar-EG'])(
  'on a phone in %s, the times behind a date stand in the order of the words',
  async (locale) => {
    const phone = cdp() as unknown as { send(method: string, params: object): Promise<void> };
    await phone.send('Emulation.setLocaleOverride', { locale });
    onTestFinished(() => phone.send('Emulation.setLocaleOverride', {}));
    vi.resetModules();
    const { dayAndTimeRangeLabel } = await import('../vocabulary/dates/timeLabels');
    const label = dayAndTimeRangeLabel(Date.UTC(2026, 4, 5, 9), Date.UTC(2026, 4, 5, 10));
    expect(label).toMatch(/[\u0590-\u08ff]/);
    await render(<Text>{label}</Text>);
    const text = page.getByText(label).element().firstChild as globalThis.Text;
    const placeOf = (at: number) => {
      const range = document.createRange();
      range.setStart(text, at);
      range.setEnd(text, at + 1);
      return range.getBoundingClientRect().left;
    };
    const [start, end] = [...label.matchAll(/\d\d:\d\d/g)].map(({ index }) => placeOf(index));
    expect(start).toBeLessThan(end!);
    expect(placeOf(1)).toBeLessThan(start!);
  },
);
