import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { MUTE_FOREVER, muteUntil } from '../../../account/notifications/mutes';
import { createStore } from '../../../state/store';
import { MuteBell, type MuteControlInput, useMuteControl } from './muteControls';

const store = createStore<ReadonlyMap<string, number>>(new Map());
const mute = (id: string, until: number) => store.set(new Map(store.get()).set(id, until));
const mutedUntilOf = (id: string) => store.get().get(id) ?? 0;
const gateway = {
  subscribe: store.subscribe,
  conversations: {
    mute,
    get mutes() {
      return store.get();
    },
  },
};

afterEach(() => {
  store.reset();
  vi.useRealTimers();
});

const HOUR = 3_600_000;
const bell = (name: string) => page.getByRole('button', { name });
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

const acme = {
  gateway,
  convoId: 'c',
  title: 'Acme',
  scope: 'community',
  channelIds: ['day', 'none'],
} as const;

test('a community can be muted and unmuted together with its channels', async () => {
  const day = muteUntil(24 * HOUR);
  mute('day', day);
  await render(<MuteBell {...acme} />);
  const also = page.getByRole('checkbox', { name: 'Also mute all channels' });
  await bell('Mute notifications for Acme').click();
  await also.click();
  await expect.element(also).toBeChecked();
  await press('For 1 hour');
  await expect.element(also).not.toBeInTheDocument();
  expect(mutedUntilOf('day')).toBe(day);
  expect(mutedUntilOf('none')).toBe(mutedUntilOf('c'));

  await expect.element(bell('Notification settings for Acme')).toHaveAccessibleDescription('Muted');
  await bell('Notification settings for Acme').click();
  await press('Unmute community and all channels');
  expect(['c', 'day', 'none'].map(mutedUntilOf)).toEqual([0, 0, 0]);

  // "Also mute all channels" is no longer ticked.
  await bell('Mute notifications for Acme').click();
  await press('Until I turn it back on');
  expect(['c', 'day', 'none'].map(mutedUntilOf)).toEqual([MUTE_FOREVER, 0, 0]);
  await bell('Notification settings for Acme').click();
  await expect.element(page.getByTestId('mute-unmute')).toBeVisible();
  await expect.element(page.getByTestId('mute-unmute-all')).not.toBeInTheDocument();
});

test('on a phone held sideways, the last choice of the mute sheet can be reached', async () => {
  await page.viewport(740, 360);
  onTestFinished(() => page.viewport(414, 896));
  await render(<MuteBell {...acme} />);
  await bell('Mute notifications for Acme').click();
  await press('Until I turn it back on');
  expect(mutedUntilOf('c')).toBe(MUTE_FOREVER);
});

function Menu(target: MuteControlInput) {
  const { menuRow, sheet } = useMuteControl(target);
  return (
    <>
      <button type="button" onClick={menuRow.onPress}>
        {menuRow.label}
      </button>
      {sheet}
    </>
  );
}

test('the menu shows the end of a mute, even one longer than a timer can run', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const { container } = await render(<Menu gateway={gateway} convoId="ann" title="Ann" />);
  mute('ann', muteUntil(40 * 24 * HOUR));
  await vi.waitFor(() => expect(container.textContent).toBe('Unmute'));
  await vi.advanceTimersByTimeAsync(40 * 24 * HOUR - 10_000);
  expect(container.textContent).toBe('Unmute');
  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitFor(() => expect(container.textContent).toBe('Mute notifications'));
});
