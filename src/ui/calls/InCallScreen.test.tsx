import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { MobileCall } from '../../calls/controller/types';
import { systemClock } from '../../platform/clock';
import { createCallView } from './callView';
import { sampleCall, samplePerson } from './doubles/sampleCall';
import { samplePicture } from './doubles/samplePicture';
import { InCallScreen } from './InCallScreen';

const AVATARS = { self: null, friends: [], groups: new Map(), communityRosters: new Map() };
const audio = { speakerOn: false, canChoose: false, toggleSpeaker: () => {} };

async function show(first: MobileCall) {
  const view = createCallView();
  const screen = (call: MobileCall) => (
    <div style={{ position: 'fixed', inset: 0, display: 'flex' }}>
      <InCallScreen call={call} audio={audio} title="Hike" avatars={AVATARS} view={view} />
    </div>
  );
  const { rerender } = await render(screen(first));
  return { view, update: (call: MobileCall) => rerender(screen(call)) };
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

test('a full-screen video hides and shows its buttons, and closes when the video ends', async () => {
  await page.viewport(412, 915);
  const ben = samplePerson('Ben', { stream: samplePicture('teal') });
  const cleo = samplePerson('Cleo', { stream: samplePicture('brown') });
  const { update } = await show(sampleCall([ben, cleo]));
  await expect.element(button('Ben')).toHaveAccessibleDescription('Opens full screen');
  await button('Ben').click();
  await expect.element(button('Hang up')).toBeVisible();
  await expect.element(page.getByRole('heading')).not.toBeInTheDocument();
  await expect
    .element(button('Ben, full screen'))
    .toHaveAccessibleDescription('Shows or hides the call controls');
  await button('Ben, full screen').click({ position: { x: 100, y: 300 } });
  await expect.element(button('Hang up')).not.toBeInTheDocument();
  await button('Ben, full screen').click();
  await expect.element(button('Back to everyone')).toBeVisible();

  await update(sampleCall([samplePerson('Ben'), cleo]));
  await expect.element(page.getByRole('heading', { name: 'Hike' })).toBeVisible();
  await expect.element(page.getByTestId('tile-ben-avatar')).toBeVisible();
});

test('a full-screen video fills the screen whenever the phone is turned', async () => {
  await page.viewport(412, 915);
  await show(sampleCall([samplePerson('Ben', { stream: samplePicture('teal') })]));
  await button('Ben').click();
  const size = () => {
    const { width, height } = button('Ben, full screen').element().getBoundingClientRect();
    return [width, height];
  };
  for (const [width, height] of [
    [915, 412],
    [412, 915],
    [915, 412],
  ] as const) {
    await page.viewport(width, height);
    await expect.poll(size).toEqual([width, height]);
  }
});

test("somebody's video can be hidden on this phone, stays hidden when they reconnect, and can be shown again", async () => {
  const ben = samplePerson('Ben', { stream: samplePicture('teal'), clientId: 'b' });
  const { update } = await show(sampleCall([ben]));
  await button('Ben').click({ button: 'right' });
  await button('Hide video').click();
  await expect.element(page.getByTestId('tile-ben-avatar')).toBeVisible();
  await update(sampleCall([{ ...ben, id: 'again' }]));
  await expect.element(page.getByTestId('tile-again-avatar')).toBeVisible();
  await button('Ben, video hidden').click();
  await button('Show video').click();
  await expect.element(page.getByTestId('tile-again-video')).toBeVisible();
});

test.each(['without a picture', 'with the own camera on'])(
  '%s, the call says why the friend is not there',
  async (picture) => {
    const withFriend = { userId: 'ben', username: 'ben#1', displayName: 'Ben' };
    const own =
      picture === 'without a picture' ? {} : { cameraOn: true, cameraStream: samplePicture('teal') };
    const call = (more: Partial<MobileCall>) => sampleCall([], { withFriend, ...own, ...more });
    const { update } = await show(call({ metAt: null }));
    await expect.element(page.getByText('Connecting…')).toBeVisible();
    await update(call({ isFriendAwaited: true }));
    await expect.element(page.getByText('Reconnecting…')).toBeVisible();
    await update(call({}));
    await expect.element(page.getByText('No longer in the call: Ben')).toBeVisible();
  },
);

test('who joins is not told first that nobody is there, and people stand still while they connect', async () => {
  const timers = vi.spyOn(systemClock, 'setTimer').mockReturnValue(() => {});
  onTestFinished(() => timers.mockRestore());
  const passASecond = () => {
    for (const [ms, then] of timers.mock.calls) if (ms <= 1000) then();
  };
  const { update } = await show(sampleCall([], { connStatus: 'connecting' }));
  const nobody = page.getByText('Waiting for others to join…');
  passASecond();
  await update(sampleCall([]));
  await expect.element(nobody).not.toBeInTheDocument();
  passASecond();
  await expect.element(nobody).toBeVisible();
  await update(sampleCall([], { connStatus: 'disconnected' }));
  await expect.element(nobody).toBeVisible();
  const top = () => page.getByText('Ben').element().getBoundingClientRect().top;
  await update(sampleCall([samplePerson('Ben', { connState: 'connecting' })]));
  const before = top();
  await update(sampleCall([samplePerson('Ben', { connState: 'connected' })]));
  expect(top()).toBe(before);
});

test('buttons ignore presses in their first moment, before anybody could read them', async () => {
  const leave = vi.fn();
  await show(sampleCall([samplePerson('Ben', { micOff: true })], { leave }));
  await expect.element(page.getByRole('img', { name: 'Ben, muted' })).toBeVisible();
  const box = button('Hang up').element().getBoundingClientRect();
  const press = () =>
    userEvent.click(document.body, { position: { x: box.x + 30, y: box.y + 30 }, force: true });
  await press();
  expect(leave).not.toHaveBeenCalled();
  await expect
    .poll(async () => {
      await press();
      return leave.mock.calls.length;
    })
    .toBeGreaterThan(0);
});

test('a double tap on a full-screen video shows its buttons, and presses none', async () => {
  const { view } = await show(sampleCall([samplePerson('Ben', { stream: samplePicture('teal') })]));
  await button('Ben').click();
  const { x, y } = button('Back to everyone').element().getBoundingClientRect();
  view.toggleChrome();
  await expect.element(button('Back to everyone')).not.toBeInTheDocument();
  await userEvent.dblClick(document.body, { position: { x: x + 10, y: y + 10 }, force: true });
  expect(view.get()).toMatchObject({ fullId: 'ben', chromeHidden: false });
});

test.each([
  [206, 457],
  [457, 206],
])('on a screen of %i × %i all buttons are within reach', async (width, height) => {
  await page.viewport(width, height);
  onTestFinished(() => page.viewport(414, 896));
  await show(sampleCall([samplePerson('Ben')]));
  for (const name of ['Mute', 'Hang up']) await expect.element(button(name)).toBeInViewport({ ratio: 1 });
});
