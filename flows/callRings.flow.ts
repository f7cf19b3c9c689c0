import { describe } from 'vitest';
import { caller, hangUp, hearMore, hears, holdsNothing, letRing, test } from './callers';
import { fingerOn } from './finger';
import { expect, shown } from './harness';
import { stopsOf } from './screenReader';
import { back, button, field, open } from './steps';

describe('the ringing of a call', () => {
  test('a declined call is told to the caller, and stands in the conversation of both', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ben, 'Weekend hike');
    await field(ben).fill('Half a sen');
    await button(ben, 'More for Weekend hike').click();
    await open(ada, 'Ben');
    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    expect(await stopsOf(ben)).toContain('generic: Ada is calling… Decline Accept *');
    // Ben was typing as the call came in; his next key must not answer it.
    await ben.keyboard.press('Enter');
    await button(ben, 'Decline').click();
    // The menu and the draft beneath the ringing screen are unchanged.
    await ben.getByText('Mute notifications').click({ trial: true });
    await ben.keyboard.press('Escape');
    expect(await field(ben).inputValue()).toBe('Half a sen');
    await back(ben);
    await shown(ada, 'Your call was declined.').waitFor();
    await ada.getByText('Call declined').waitFor();
    await open(ben, 'Ada');
    await shown(ben, 'You declined').waitFor();
    await button(ben, 'Call back').click();
    await button(ada, 'Accept').click();
    await Promise.all([hears(ada), hears(ben)]);
  });

  test("a second press on a button that ends a call doesn't reach what appears in its place", async ({
    flow,
  }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    const finger = await fingerOn(ada);
    await open(ada, 'Ben');
    const callBen = async () => {
      await button(ada, 'Call Ben').click();
      await letRing(flow, ben);
    };
    const toBar = async () => {
      await ada.goBack();
      await button(ada, 'Leave call').click({ trial: true });
    };
    const endsForGood = async () => {
      await button(ada, 'Call Ben').click({ trial: true });
      await button(ben, 'Accept').waitFor({ state: 'detached' });
      expect(await ada.getByRole('dialog').count()).toBe(0);
    };
    await button(ada, 'Call Ben').press('Enter');
    await letRing(flow, ben);
    await button(ada, 'Hang up').focus();
    await ada.keyboard.down('Enter');
    const focused = () => ada.evaluate(() => document.activeElement?.ariaLabel);
    await expect.poll(focused).toBe('Call Ben');
    // The key is still held down and repeats itself, now that "Call Ben" has the focus. It must not call again.
    await ada.keyboard.down('Enter');
    await ada.keyboard.up('Enter');
    await endsForGood();

    await callBen();
    await finger.tapTwice(button(ada, 'Hang up'));
    await endsForGood();

    await callBen();
    await toBar();
    await finger.tapTwice(button(ada, 'Leave call'));
    await endsForGood();

    await callBen();
    await toBar();
    await finger.tapAsItGoes(button(ada, 'Leave call'), () => button(ben, 'Decline').click());
    await endsForGood();
  });

  test('a caller who closes the app rings no longer, and has left a missed call', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    await ada.close();
    await flow.passTime(10_000);
    await button(ben, 'Accept').waitFor({ state: 'detached' });
    await open(ben, 'Ada');
    await ben.getByText(/^Missed call · /).waitFor();
  });

  test('two who call one another at the same moment talk, and neither has missed a call', async ({
    flow,
  }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await open(ben, 'Ada');
    // Delays the news of each call, so that both press before they hear of the other's.
    for (const type of ['call-invite-in', 'dm-call-state']) flow.server.mischief.delay(type, 1000);
    await Promise.all([button(ada, 'Call Ben').click(), button(ben, 'Call Ada').click()]);
    await Promise.all([hears(ada), hears(ben)]);
    // After more, the phones would take the silence of the server for a dead connection.
    await flow.passTime(12_000);
    await hearMore(ada, ben);
    await Promise.all([hangUp(ada), hangUp(ben)]);
    for (const page of [ada, ben]) {
      await page.getByText(/^(Incoming|Outgoing) call · 1\ds/).waitFor();
      expect(await page.getByText(/^(Missed call|No answer|Call declined)/).count()).toBe(0);
    }
  });

  test('a call that nobody answers ends by itself on both sides', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await open(ben, 'Ada');
    await button(ada, 'Call Ben').click();
    await button(ben, 'Accept').waitFor();
    // On a busy machine either phone may be the first to stop ringing.
    await flow.passTime(61_000);
    await shown(ada, 'No answer.').waitFor();
    await ada.getByText(/^No answer · /).waitFor();
    await ben.getByText(/^Missed call · /).waitFor();
    await Promise.all([ada, ben].map(holdsNothing));
  });

  test('who accepts a call that is over is told so at once', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    flow.server.mischief.swallow('call-cancelled');
    await button(ada, 'Hang up').click();
    await holdsNothing(ada);
    await button(ben, 'Accept').click();
    // The phone would leave an empty call by itself after 20 seconds; here it has to learn of it sooner.
    await shown(ben, 'Ada is no longer there.').waitFor({ timeout: 10_000 });
    await holdsNothing(ben);
  });
});
