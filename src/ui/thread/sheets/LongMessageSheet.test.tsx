import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { clipboard } from '../../../platform/input/clipboard';
import { type FetchFullText, LongMessageSheet } from './LongMessageSheet';

const target = { id: 'm', mentions: [], authorName: 'Ann' };
const long = `# Start\n\n${'A **line** of text.\n\n'.repeat(400)}||end||`;

function reader(fetchFull: FetchFullText, more: object = {}) {
  const handlers = { onClose: vi.fn(), onCopied: vi.fn() };
  const sheet = (changes: object) => (
    <LongMessageSheet target={{ ...target, ...changes }} fetchFull={fetchFull} selfId="me" {...handlers} />
  );
  return { ...handlers, sheet, shown: render(sheet(more)) };
}

test('the whole text is loaded, again after a failure, and can be read and copied', async () => {
  const fetchFull = vi.fn<FetchFullText>().mockResolvedValueOnce(null).mockResolvedValueOnce(long);
  const { onClose, onCopied, shown } = reader(fetchFull, { editedAt: 7 });
  await shown;
  const retry = page.getByRole('button', { name: "Couldn't load the rest — try again" });
  await expect.element(retry).toBeVisible();
  expect(page.getByLabelText('Copy the whole message').elements()).toHaveLength(0);
  await retry.click();
  await expect.element(page.getByRole('heading', { name: 'Start' })).toBeVisible();
  await expect.element(page.getByText(`${long.length.toLocaleString('en')} characters`)).toBeVisible();
  expect(fetchFull.mock.calls).toEqual([
    ['m', 7],
    ['m', 7],
  ]);

  const setText = vi.spyOn(clipboard, 'setText').mockResolvedValueOnce().mockRejectedValueOnce(new Error());
  const copy = page.getByLabelText('Copy the whole message');
  await copy.click();
  await expect.poll(() => onCopied).toHaveBeenLastCalledWith('Copied');
  expect(setText.mock.calls[0]?.[0]).toMatch(/^Start\n\nA line of text\..*\[spoiler\]$/s);
  await copy.click();
  await expect.poll(() => onCopied).toHaveBeenLastCalledWith("Couldn't copy", { important: true });
  await page.getByTestId('long-reader-close').click();
  expect(onClose).toHaveBeenCalledOnce();
});

test('a response for another message is not shown, and a text that is on this device is not requested', async () => {
  const answers = new Map<string, (text: string) => void>();
  const fetchFull = vi.fn((id: string) => new Promise<string>((resolve) => answers.set(id, resolve)));
  const { shown, sheet } = reader(fetchFull);
  const screen = await shown;
  await screen.rerender(sheet({ id: 'n' }));
  answers.get('m')?.('old');
  answers.get('n')?.('new');
  await expect.element(page.getByText('new')).toBeVisible();
  expect(page.getByText('old').elements()).toHaveLength(0);
  await screen.rerender(sheet({ id: 'o', localFull: 'here' }));
  await expect.element(page.getByText('here')).toBeVisible();
  expect(fetchFull).toHaveBeenCalledTimes(2);
});
