import '../ui/doubles/drawings';

import { expect, test } from 'vitest';
import { type Locator, page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone, type TestFrame } from '../phone/doubles/phone';
import { openThread, type Step, selectTab } from '../phone/navigation/whereabouts';
import { systemClock } from '../platform/clock';
import { lateCode } from '../state/lateCode';
import { takeDrawings } from '../ui/doubles/drawings';
import { App } from './App';

const person = (displayName: string) => ({
  userId: displayName.toLowerCase(),
  displayName,
  username: `${displayName}#0001`,
  status: 'online',
});

const said = (id: string, fromUserId: string) => ({
  type: 'dm',
  message: { id, ts: 1, fromUserId, toUserId: 'me', body: `Message ${id}` },
});

/** What happens in an account without concerning the open screens. */
const ELSEWHERE: readonly TestFrame[] = [
  { type: 'dm-typing', fromUserId: 'ben', isTyping: true },
  { type: 'dm-receipt', byUserId: 'ben', state: 'read', upToTs: 1, readAt: 2 },
  { type: 'group-typing', groupId: 'hike', fromUserId: 'ben', isTyping: true },
  {
    type: 'call-event',
    event: {
      id: 'e',
      ts: 2,
      callerId: 'ben',
      calleeId: 'me',
      outcome: 'missed',
      kind: 'voice',
      durationSec: 0,
    },
  },
  { type: 'media-direct-state', mediaId: 'm', state: 'offered' },
  { type: 'turn-credentials', iceServers: [], ttlSec: 60 },
];

/** Two frames of the browser: whatever was to be drawn is on the screen. */
const drawn = () =>
  new Promise<void>((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())));

/** A tab that was left is drawn anew when nothing else is to be done. */
const idle = () => new Promise<void>((done) => requestIdleCallback(() => done()));

const atRest = () =>
  expect
    .poll(async () => {
      await idle();
      takeDrawings();
      await drawn();
      return takeDrawings();
    })
    .toEqual([]);

test('an event that no open screen shows draws nothing, and a keystroke draws no more than the composer', async () => {
  const { phone, session, signIn, deliver } = await startTestPhone({ hosts: { clock: systemClock } });
  phone.onboarding.complete();
  await signIn();
  deliver({ type: 'friend-list', friends: [person('Ann'), person('Ben')], incoming: [], outgoing: [] });
  deliver(said('1', 'ann'), said('2', 'ben'));
  // Its end would be drawn in the middle of a slow run.
  phone.notices.dismiss();
  await render(<App session={session} phone={lateCode(async () => phone)} />);

  // The tabs that nobody has seen are made ready after a while.
  await expect
    .element(page.getByRole('heading', { name: 'Friends', includeHidden: true }))
    .toBeInTheDocument();
  const field = page.getByTestId('composer-input');
  const places: readonly (readonly [Step, Locator])[] = [
    [selectTab('you'), page.getByRole('heading', { name: 'You' })],
    [openThread({ kind: 'dm', userId: 'ann' }), field],
  ];
  for (const [step, sign] of places) {
    phone.navigation.go(step);
    await expect.element(sign).toBeVisible();
    await atRest();
    // The phone does hear them. Nobody types for longer than some seconds, so it can't be looked up at the end.
    deliver(ELSEWHERE[0]!);
    expect(phone.gateway.chat({ kind: 'dm', id: 'ben' }).typing?.get('ben')).toBe(true);
    for (const frame of ELSEWHERE) {
      deliver(frame);
      await drawn();
      expect([frame.type, takeDrawings()]).toEqual([frame.type, []]);
    }
  }

  await field.click();
  await userEvent.keyboard('S');
  await atRest();
  await userEvent.keyboard('e');
  await expect.element(field).toHaveValue('Se');
  const pieces = takeDrawings();
  expect(pieces).toContain('OpenComposer');
  expect(pieces.filter((name) => /View|Screen|Shell|Row|List|Header/.test(name))).toEqual([]);
});
