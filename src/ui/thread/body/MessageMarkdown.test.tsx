import { View } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { links } from '../../../platform/links';
import { createStore } from '../../../state/store';
import { ServerContext } from '../../serverContext';
import { markdown } from '../../theme';
import { MessageMarkdown } from './MessageMarkdown';

const openUrl = vi.spyOn(links, 'openUrl').mockRejectedValue(new Error('no browser'));

afterEach(() => void openUrl.mockClear());

const rgb = (hex: string) =>
  `rgb(${[1, 3, 5].map((i) => Number.parseInt(hex.slice(i, i + 2), 16)).join(', ')})`;

test('a covered spoiler shows, says and opens nothing until it is tapped', async () => {
  const screen = await render(
    <MessageMarkdown
      body="It was ||@Ann 🔪 `x` [here](https://a.bc) ~~no~~|| !"
      mentions={[{ userId: 'u', name: 'Ann' }]}
    />,
  );
  const spoiler = page.getByRole('button', { name: 'Spoiler, tap to reveal' });
  await expect.element(spoiler).toHaveAttribute('aria-expanded', 'false');
  const inside = [...spoiler.element().querySelectorAll('*')].map((element) => getComputedStyle(element));
  expect(inside.length).toBeGreaterThan(4);
  for (const { color, backgroundColor, userSelect } of inside) {
    expect([color, backgroundColor, userSelect]).toEqual(['rgba(0, 0, 0, 0)', 'rgba(0, 0, 0, 0)', 'none']);
  }
  expect(page.getByRole('link').elements()).toHaveLength(0);
  await page.getByText('here').click();
  expect(openUrl).not.toHaveBeenCalled();

  const link = page.getByRole('link', { name: 'here' });
  await expect.element(link).toBeVisible();
  expect(spoiler.elements()).toHaveLength(0);
  await link.click();
  expect(openUrl).toHaveBeenCalledExactlyOnceWith('https://a.bc/');

  await screen.rerender(<MessageMarkdown body="It was ||edited||" />);
  await expect.element(spoiler).toBeVisible();
});

test('a link goes to the invites first, then to the system', async () => {
  const openInvite = vi.fn((address: string) => address.startsWith('rozerivu:'));
  await render(
    <ServerContext value={{ serverUrl: 'wss://own.example', connections: createStore(0), openInvite }}>
      <MessageMarkdown body="[join](rozerivu://invite/ABC) [a.bc](https://x.example/)" />
    </ServerContext>,
  );
  await page.getByRole('link', { name: 'join' }).click();
  expect(openInvite).toHaveBeenCalledExactlyOnceWith('rozerivu://invite/ABC');
  expect(openUrl).not.toHaveBeenCalled();
  await expect.element(page.getByText('(⚠ goes to x.example)')).toBeVisible();
  await userEvent.keyboard('{Tab}{Enter}');
  expect(openUrl).toHaveBeenCalledExactlyOnceWith('https://x.example/');
});

test('invisible characters can’t make an address read backwards', async () => {
  await render(
    <MessageMarkdown body={'\u202ehttps://a.example/\u202emoc [\u202ea.bc](https://x.example/)'} />,
  );
  for (const text of ['https://a.example/moc', 'a.bc', '(⚠ goes to x.example)']) {
    const texts = document.createTreeWalker(
      page.getByText(text, { exact: true }).element(),
      NodeFilter.SHOW_TEXT,
    );
    const letters = texts.lastChild() as Text;
    const places = Array.from(letters.data.trim(), (_, at) => {
      const range = document.createRange();
      range.setStart(letters, at);
      range.setEnd(letters, at + 1);
      return range.getBoundingClientRect().left;
    });
    expect(places, text).toEqual(places.toSorted((a, b) => a - b));
  }
  const placeOf = (text: string) =>
    page.getByText(text, { exact: true }).element().getBoundingClientRect().left;
  expect(placeOf('a.bc')).toBeLessThan(placeOf('(⚠ goes to x.example)'));
});

test('each paragraph is read in its own direction', async () => {
  for (const body of ['Hello\nשלום!\n3 - 5 a', '**Hello**\nשלום!\n3 - 5 a']) {
    const screen = await render(
      <View>
        <MessageMarkdown body={body} />
      </View>,
    );
    const letters = page.getByText('שלום!').element().lastChild as Text;
    const [word, mark, three, five] = ['ש', '!', '3', '5'].map((letter) => {
      const range = document.createRange();
      range.setStart(letters, letters.data.indexOf(letter));
      range.setEnd(letters, letters.data.indexOf(letter) + 1);
      return range.getBoundingClientRect().left;
    });
    expect([mark! < word!, three! < five!], body).toEqual([true, true]);
    await screen.unmount();
  }
});

test('a paragraph keeps its direction if it begins with a name of another one', async () => {
  await render(<MessageMarkdown body="@דנה lunch?" mentions={[{ userId: 'dana', name: 'דנה' }]} />);
  const name = page.getByText('@דנה').element();
  const range = document.createRange();
  range.selectNode(name.nextSibling!);
  expect(name.getBoundingClientRect().left).toBeLessThan(range.getBoundingClientRect().left);
});

test('long code folds, except in the reader', async () => {
  const code = (lines: number) => `\`\`\`js\n${'let x;\n'.repeat(lines - 1)}last\n\`\`\``;
  const screen = await render(<MessageMarkdown body={code(15)} />);
  await expect.element(page.getByText('last')).toBeVisible();
  expect(page.getByRole('button').elements()).toHaveLength(0);

  await screen.rerender(<MessageMarkdown body={code(16)} />);
  const toggle = page.getByRole('button', { name: 'Show 4 more lines' });
  await expect.element(toggle).toBeVisible();
  expect(page.getByText('last').elements()).toHaveLength(0);
  await toggle.click();
  await expect.element(page.getByText('last')).toBeVisible();
  await page.getByRole('button', { name: 'Show less' }).click();
  await expect.element(toggle).toBeVisible();

  await screen.rerender(<MessageMarkdown body={code(100)} unclipped />);
  await expect.element(page.getByText('last')).toBeVisible();
  expect(page.getByRole('button').elements()).toHaveLength(0);
});

test('code gets its colours once the highlighter has loaded', async () => {
  await render(<MessageMarkdown mine body={'```js\nconst x\n```'} />);
  const keyword = page.getByText('const', { exact: true });
  await expect.element(keyword).toHaveStyle({ color: rgb(markdown.mine.syntax.keyword) });
});

test('a bot is named as one, and a text without markup stays as typed', async () => {
  const mentions = [{ userId: 'b', name: 'Quizzy', kind: 'bot' as const }];
  const screen = await render(<MessageMarkdown body="Ask @Quizzy" mentions={mentions} />);
  await expect
    .element(page.getByLabelText('@Quizzy, a bot — a program, not a person'))
    .toHaveTextContent('@Quizzy (bot)');
  await screen.rerender(<MessageMarkdown body={'a  b\n\n  c'} />);
  expect(screen.container.textContent).toBe('a  b\n\n  c');
});

async function timeToDraw(bodies: readonly string[]): Promise<number> {
  const started = performance.now();
  const { unmount } = await render(bodies.map((body) => <MessageMarkdown key={body} body={body} />));
  const taken = performance.now() - started;
  await unmount();
  return taken;
}

test('the most complex markup that is still parsed is drawn quickly', async () => {
  const nested = `${'**a '.repeat(140)}${'b** '.repeat(140)}`;
  const busy = [nested, '- a\n'.repeat(290), '||a|| '.repeat(70)];
  const plain = Array.from({ length: 400 }, (_, i) => `Message ${i}`);
  // Compared with as many plain messages, so that the limit holds on any machine.
  const yardstick = await timeToDraw(plain);
  expect(await timeToDraw(busy)).toBeLessThan(15 * yardstick);
});
