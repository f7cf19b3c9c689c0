import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { InvitePreview } from '../../vocabulary/community/communities';
import { JoinCommunitySheet, type JoinCommunitySheetProps } from './JoinCommunitySheet';

afterEach(() => vi.useRealTimers());

const button = (name: string) => page.getByRole('button', { name, exact: true });

async function setUp(extra: Partial<JoinCommunitySheetProps> = {}) {
  const log = vi.fn();
  const draw = (...answers: readonly InvitePreview[]) => (
    <JoinCommunitySheet
      inviteInfoByCode={new Map(answers.map((answer) => [answer.code, answer]))}
      onPeek={(code) => log('peek', code)}
      onJoin={(code) => log('join', code)}
      onOpenCommunity={(id) => log('open', id)}
      onClose={() => log('close')}
      {...extra}
    />
  );
  const screen = await render(draw());
  return { log, answer: (...answers: readonly InvitePreview[]) => screen.rerender(draw(...answers)) };
}

test('a typed code is looked up, "Back" returns to the field, and joining closes the sheet', async () => {
  const { log, answer } = await setUp();
  const field = page.getByRole('textbox', { name: 'Invite code or link' });
  await expect.element(button('Look up invite')).toBeDisabled();
  await field.fill('ab7-k2');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Looking up invite…')).toBeVisible();
  await expect.element(button('Join community')).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveValue('ab7-k2');
  await button('Look up invite').click();
  await answer({ code: 'AB7K2', valid: true, name: 'Harbour', communityId: 'c', memberCount: 1 });
  await expect.element(page.getByText('1 member')).toBeVisible();
  await button('Join community').click();
  expect(log.mock.calls).toEqual([['peek', 'AB7K2'], ['peek', 'AB7K2'], ['join', 'AB7K2'], ['close']]);
});

test("a link's invite is looked up without a press, and a member can open the community", async () => {
  const { log, answer } = await setUp({ initialCode: 'X1' });
  const known = { code: 'X1', valid: false, reason: 'already-member' };
  await answer({ ...known, communityId: 'c' });
  await expect.element(button('Back')).not.toBeInTheDocument();
  await button('Open community').click();
  await answer(known);
  await button('Close').click();
  expect(log.mock.calls).toEqual([['peek', 'X1'], ['open', 'c'], ['close'], ['close']]);
});

test('a lookup without an answer can be retried, and is repeated when a lockout ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  const { log, answer } = await setUp({ initialCode: 'X1' });
  vi.advanceTimersByTime(8000);
  await button('Try the invite lookup again').click();
  await expect.element(page.getByText('Looking up invite…')).toBeVisible();
  expect(log.mock.calls).toEqual([
    ['peek', 'X1'],
    ['peek', 'X1'],
  ]);
  const lockedUntil = Date.now() + 90_000;
  await answer({ code: 'X1', valid: false, reason: 'locked-out', lockedUntil });
  await expect.element(page.getByText(/rejoin in 2 minutes\.$/)).toBeVisible();
  vi.advanceTimersByTime(60_000);
  await expect.element(page.getByText(/rejoin in 1 minute\.$/)).toBeVisible();
  expect(log).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(60_000);
  expect(log).toHaveBeenCalledTimes(3);
});
