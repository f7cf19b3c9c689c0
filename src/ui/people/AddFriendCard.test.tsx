import decode from 'qr/decode.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { buildLinkQrPayload } from '../../e2e/devices/linkQr';
import { cameraThatSees } from '../../platform/doubles/cameraThatSees';
import { friendLinkOf } from '../../vocabulary/people/friendLinks';
import { AddFriendCard, type AddFriendCardProps } from './AddFriendCard';
import { FriendQr } from './FriendQr';
import { shareHandleText } from './friendTexts';

const field = page.getByRole('textbox', { name: 'Add a friend by their handle' });
const add = page.getByRole('button', { name: 'Send friend request' });

async function open(more: Partial<AddFriendCardProps> = {}) {
  const onSubmit = vi.fn();
  const onClearError = vi.fn();
  const card = (props: Partial<AddFriendCardProps> = {}) => (
    <AddFriendCard
      selfHandle="Robin#2048"
      online
      error={null}
      landed={null}
      onSubmit={onSubmit}
      onClearError={onClearError}
      onClose={() => {}}
      {...more}
      {...props}
    />
  );
  const screen = await render(card());
  return {
    onSubmit,
    onClearError,
    update: (props: Partial<AddFriendCardProps>) => screen.rerender(card(props)),
  };
}

async function scan(code: string) {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(cameraThatSees(code));
  await page.getByRole('button', { name: 'Scan a friend code' }).click();
}

test("a typed handle is sent without outer blanks, but not an incomplete one or one's own", async () => {
  const { onSubmit, onClearError, update } = await open({ error: 'not-found' });
  await expect.element(field).toHaveFocus();
  await expect.element(add).toBeDisabled();
  for (const [typed, problem] of [
    ['Kim#441', 'Include the #number too — handles look like Name#1234.'],
    ['robin # 2048', 'That’s your own handle.'],
  ] as const) {
    await userEvent.fill(field, typed);
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByText(problem)).toBeVisible();
  }
  expect(onClearError).toHaveBeenCalled();
  expect(onSubmit).not.toHaveBeenCalled();
  await userEvent.fill(field, shareHandleText('Kim#4410'));
  await expect.element(field).toHaveValue('Kim#4410');
  await userEvent.fill(field, '  Kim # 4410 ');
  await add.click();
  expect(onSubmit.mock.calls).toEqual([['Kim#4410']]);
  await expect.element(field).toHaveValue('');
  await update({ error: null, landed: { name: 'Kim', isFriend: false } });
  await expect
    .element(page.getByText('Request sent to Kim. You can message them once they accept.'))
    .toBeVisible();
});

test('offline, the handle stays in the field and the card says why', async () => {
  const { onSubmit, update } = await open({ online: false });
  await userEvent.fill(field, 'Kim#4410');
  await userEvent.keyboard('{Enter}');
  const reason = page.getByText(/^Waiting for the connection/);
  await expect.element(reason).toBeVisible();
  await expect.element(add).toBeDisabled();
  await expect.element(field).toHaveValue('Kim#4410');
  expect(onSubmit).not.toHaveBeenCalled();
  await update({ online: true });
  await expect.element(reason).not.toBeInTheDocument();
  await add.click();
  expect(onSubmit.mock.calls).toEqual([['Kim#4410']]);
});

test('a scanned friend code fills the field, and is sent only when the person asks', async () => {
  const { onSubmit } = await open();
  await userEvent.fill(field, 'Ann');
  for (const [code, problem] of [
    ['https://example.org', 'That isn’t a Rozerivu friend code.'],
    [
      buildLinkQrPayload({ url: 'wss://chat.example', code: 'x' }),
      'That’s a sign-in code. A friend code is on their profile card.',
    ],
    [friendLinkOf('ROBIN#2048')!, 'That’s your own code.'],
  ] as const) {
    await scan(code);
    await expect.element(page.getByText(problem)).toBeVisible();
    await expect.element(field).toHaveValue('Ann');
  }
  await scan(friendLinkOf('Kim Larsen#4410')!);
  await expect.element(field).toHaveValue('Kim Larsen#4410');
  const hint = page.getByText('From a friend code. Tap Add to send the request.');
  await expect.element(hint).toBeVisible();
  expect(onSubmit).not.toHaveBeenCalled();
  await userEvent.type(field, '0');
  await expect.element(hint).not.toBeInTheDocument();
});

test('a friend link with one’s own handle is refused with a reason', async () => {
  await open({ initialDraft: 'robin#2048', showOwnHandle: false, autoFocus: false });
  await expect.element(page.getByText('That’s your own code.')).toBeVisible();
});

test.each(['Kim Larsen#4410', `${'Zoë 🌊 Ærø '.repeat(3).trim()}#0001`])(
  'the QR code drawn for %s can be scanned',
  async (handle) => {
    await render(<FriendQr handle={handle} who="Kim" />);
    const drawing = page
      .getByRole('img', { name: `QR code to add ${handle}` })
      .element()
      .querySelector('svg')!;
    const svg = new XMLSerializer().serializeToString(drawing);
    const picture = new Image();
    picture.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
    await picture.decode();
    const { width, height } = picture;
    const context = new OffscreenCanvas(width, height).getContext('2d')!;
    context.fillStyle = '#ffffff';
    context.fillRect(0, 0, width, height);
    context.drawImage(picture, 0, 0);
    expect(decode(context.getImageData(0, 0, width, height))).toBe(friendLinkOf(handle));
  },
);

test('a QR code stays dark on white in a dark contrast theme', async () => {
  const phone = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  const theme = (...features: readonly { name: string; value: string }[]) =>
    phone.send('Emulation.setEmulatedMedia', { features });
  onTestFinished(() => theme());
  await theme({ name: 'forced-colors', value: 'active' }, { name: 'prefers-color-scheme', value: 'dark' });
  await render(<FriendQr handle="Kim#4410" who="Kim" />);
  const card = page.getByRole('img').element().parentElement!;
  expect(getComputedStyle(card).backgroundColor).toBe('rgb(255, 255, 255)');
});

test('with text at twice its size, the field has room to type and all buttons are visible', async () => {
  await page.viewport(206, 457);
  onTestFinished(() => page.viewport(414, 896));
  await open();
  expect(field.element().getBoundingClientRect().width).toBeGreaterThan(100);
  for (const button of page.getByRole('button').elements()) {
    expect(button.getBoundingClientRect().right).toBeLessThanOrEqual(206);
  }
  await page.getByRole('button', { name: 'My friend code' }).click();
  const caption = page.getByText('Scan to add you as a friend').element().getBoundingClientRect();
  expect(caption.width).toBeGreaterThan(100);
  expect(caption.right).toBeLessThanOrEqual(206);
});
