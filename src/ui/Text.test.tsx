import { View } from 'react-native';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { translate } from '../platform/doubles/translate';
import { previewLine } from '../vocabulary/chat/previews';
import { Text, WrittenText } from './Text';

test('on a page that the browser translates, texts still change and go', async () => {
  const { container, rerender } = await render(<Text>🎉 first</Text>);
  const bold = <Text key="b">bold</Text>;
  for (const [children, shown] of [
    ['👍 second', '👍 second'],
    [[9, ' days'], '9 days'],
    [[8, ' days'], '8 days'],
    [[7, ' days ', bold], '7 days bold'],
    [[8, ' days ', bold], '8 days bold'],
    [[false, bold], 'bold'],
    ['plain', 'plain'],
  ] as const) {
    translate(container);
    await rerender(<Text>{children}</Text>);
    expect(container.textContent).toBe(shown);
  }
});

test('draws emoji in the colour font and other text in the surrounding font', async () => {
  const { container } = await render(
    <Text style={{ fontFamily: 'monospace', fontSize: 30 }}>
      Hi {'\u{1F44B}\u{1F3FD} there'} {3}
    </Text>,
  );
  const text = container.firstElementChild as HTMLElement;
  expect(text.textContent).toBe('Hi \u{1F44B}\u{1F3FD} there 3');
  const emoji = [...text.children].filter((piece) => getComputedStyle(piece).fontFamily === 'NotoColorEmoji');
  expect(emoji.map((piece) => piece.textContent)).toEqual(['\u{1F44B}\u{1F3FD}']);
  expect(getComputedStyle(emoji[0]!).fontSize).toBe('30px');
  expect([...document.fonts].some((font) => font.family.includes('NotoColorEmoji'))).toBe(true);
});

test('keeps a right-to-left name beside its picture', async () => {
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

/** The words of a line in their visual order, from left to right. */
function wordsAsSeen(line: Element): string[] {
  const words: { readonly word: string; readonly left: number }[] = [];
  const texts = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    for (const { 0: word, index } of text.textContent!.matchAll(/[\p{L}\d:]+/gu)) {
      const range = document.createRange();
      range.setStart(text, index);
      range.setEnd(text, index + word.length);
      words.push({ word, left: range.getBoundingClientRect().left });
    }
  }
  return words.sort((a, b) => a.left - b.left).map(({ word }) => word);
}

test('right-to-left names don’t reorder the app’s own lines, and people’s own sentences keep their direction', async () => {
  const [dana, noor] = ['דנה', 'نور'];
  const { container } = await render(
    <View style={{ width: 600 }}>
      <Text>{`${dana} · 13:30–17:30`}</Text>
      <Text>{`${dana} added ${noor}, ${dana} and 12 others`}</Text>
      <Text>
        {dana} · {3} of {12}
      </Text>
      <Text>
        <Text style={{ fontWeight: '700' }}>{noor}</Text>
        {' at 13:30, or '}
        <Text>{dana}</Text>
        {' at 17:30'}
      </Text>
      <Text>{`Room ${dana} לוי 13:30`}</Text>
      <Text>{`Room ${dana} Q4 13:30`}</Text>
      <Text>{`Room ${dana} R&D/QA 13:30`}</Text>
      <Text>{`${dana} (${noor}) ${dana} added ${dana} (${noor}) 2`}</Text>
      <Text>
        {`${dana} (${noor}) 2`} added {3} of {12}
      </Text>
      <Text>{`${dana} 🌸 לוי`}</Text>
      <Text>{`${dana}, לוי/${noor}?`}</Text>
      <Text>{`${dana} 🌸 לוי added ${noor} ❤️ ${dana}`}</Text>
      <Text>{`${dana} Cohen לוי added ${noor} O’Neil’s room. Ben left`}</Text>
      <Text>{`${dana} Cohen לוי`}</Text>
      <Text>{`${dana} V2.1 (7)`}</Text>
      <Text>{`${dana} R&D`}</Text>
      <WrittenText>{`${dana} 13:30 office`}</WrittenText>
      <Text>{previewLine(`${dana} Ben ${noor} 13:30`, 'text', 'You')}</Text>
    </View>,
  );
  expect([...container.firstElementChild!.children].map((line) => wordsAsSeen(line).join(' '))).toEqual([
    `${dana} 13:30 17:30`,
    `${dana} added ${noor} ${dana} and 12 others`,
    `${dana} 3 of 12`,
    `${noor} at 13:30 or ${dana} at 17:30`,
    `Room לוי ${dana} 13:30`,
    `Room Q4 ${dana} 13:30`,
    `Room R D QA ${dana} 13:30`,
    `${dana} ${noor} ${dana} added 2 ${noor} ${dana}`,
    `2 ${noor} ${dana} added 3 of 12`,
    `לוי ${dana}`,
    `${noor} לוי ${dana}`,
    `לוי ${dana} added ${dana} ${noor}`,
    `לוי Cohen ${dana} added O Neil ${noor} s room Ben left`,
    `לוי Cohen ${dana}`,
    `V2 1 7 ${dana}`,
    `R D ${dana}`,
    `office 13:30 ${dana}`,
    `You: 13:30 ${noor} Ben ${dana}`,
  ]);
});

test.each(['he-IL', 'ar-EG'])(
  'with a date in %s, the times after it stay in the order of the words',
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
