import '../ui/doubles/drawings';

import { expect, test } from 'vitest';
import { type Locator, page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone, type TestFrame } from '../phone/doubles/phone';
import { openThread, type Step, selectTab } from '../phone/navigation/navigationState';
import { systemClock } from '../platform/clock';
import { lazyCode } from '../state/lazyCode';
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

/** Frames that don't concern the open screens. */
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

/** Waits for two frames of the browser: everything pending is then drawn. */
const drawn = () =>
  new Promise<void>((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())));

/** Waits until the browser is idle, which is when a tab that was left is drawn again. */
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
  // Otherwise the notice could end, and be redrawn, in the middle of a slow run.
  phone.notices.dismiss();
  await render(<App session={session} phone={lazyCode(async () => phone)} />);

  // Waits for the tabs that nobody has opened, which are prepared after a while.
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
    // Proves that the phone handles these frames. Checked at once, as "typing" ends after some seconds.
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
