import { describe } from 'vitest';
import {
  caller,
  cutUnnoticed,
  hangUp,
  hearMore,
  hears,
  holdsNothing,
  inCall,
  letRing,
  seesPictures,
  withoutLine,
} from './callers';
import { fingerOn } from './finger';
import { test as anyTime, expect, shown } from './harness';
import { back, button, field, open, say, tab } from './steps';

const test = anyTime.override('startsAt', Date.parse('2026-12-01T10:00:00Z'));

describe('calls', () => {
  test('two friends ring, answer, see and hear one another, go back to the app and hang up', async ({
    flow,
  }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await button(ada, 'Call Ben').click();
    await shown(ada, 'Ringing…').waitFor();
    await letRing(flow, ben);
    await button(ben, 'Accept').click();
    await Promise.all([hears(ada), hears(ben)]);

    for (const page of [ada, ben]) await button(page, 'Turn the camera on').click();
    await button(ada, 'Ben').locator('video').waitFor();
    await button(ben, 'Ada').locator('video').waitFor();
    await Promise.all([seesPictures(ada), seesPictures(ben)]);
    await flow.picture('call');

    await ben.goBack();
    await tab(ben, 'Friends').click();
    await hearMore(ben);
    await button(ben, /^Return to call/).click();
    await hangUp(ben);
  });

  test('a declined call is told to the caller, and stands in the conversation of both', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ben, 'Weekend hike');
    await field(ben).fill('Half a sen');
    await button(ben, 'More for Weekend hike').click();
    await open(ada, 'Ben');
    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    // The next key of what is being typed answers nothing.
    await ben.keyboard.press('Enter');
    await button(ben, 'Decline').click();
    // All that lay beneath is as it was.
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

  test('whoever ends a call twice, or as it ends by itself, presses nothing of what comes to light', async ({
    flow,
  }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    const [adas, bens] = [await fingerOn(ada), await fingerOn(ben)];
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
    // It is still held, and repeats itself.
    await ada.keyboard.down('Enter');
    await ada.keyboard.up('Enter');
    await endsForGood();

    await callBen();
    await adas.tapTwice(button(ada, 'Hang up'));
    await endsForGood();

    await callBen();
    await toBar();
    await adas.tapTwice(button(ada, 'Leave call'));
    await endsForGood();

    await callBen();
    await toBar();
    await adas.tapAsItGoes(button(ada, 'Leave call'), () => button(ben, 'Decline').click());
    await endsForGood();

    await callBen();
    await bens.tapAsItGoes(button(ben, 'Accept'), () => button(ada, 'Hang up').click());
    await endsForGood();
    await tab(ben, 'Messages').click({ trial: true });
    expect(await ben.getByRole('dialog').count()).toBe(0);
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

  test('a call outlives the line to the server, refuses another, and takes back who started the app anew', async ({
    flow,
  }) => {
    const outage = [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/];
    const { ada, ben } = await inCall(flow, outage);
    await flow.outage(async () => {
      await hearMore(ada, ben);
    });
    await hearMore(ada, ben);

    // Whoever else calls now disturbs nobody.
    const cleo = await caller(flow, 'cleo');
    await tab(cleo, 'Friends').click();
    await button(cleo, 'Call Ada').click();
    await shown(cleo, 'Your call was declined.').waitFor();
    await hearMore(ada, ben);

    const spoken = ada.locator('body > [aria-live]').getByText("Ben isn't in the call any more.");
    await Promise.all([spoken.waitFor({ state: 'attached' }), ben.reload()]);
    await button(ben, 'Join the call in Ada').waitFor();
    await shown(ada, "Ben isn't in the call any more.").waitFor();
    await holdsNothing(ben);
    await button(ben, 'Join the call in Ada').click();
    await Promise.all([hears(ada), hears(ben)]);
    await hangUp(ben);
    await hangUp(ada);
    // However often somebody came and went, it was one call.
    await ada.getByText(/^Outgoing call/).waitFor();
  });

  test('a call goes on when a link is opened, moves to that window if the person wants, and leaves nothing behind', async ({
    flow,
  }) => {
    const { ada, ben } = await inCall(flow);
    const second = await ada.context().newPage();
    await second.goto(`${flow.address}/invite/HARBOUR`);
    await shown(second, "You're in a call in another window").waitFor();
    await hearMore(ada, ben);
    await button(second, 'Use it here').click();
    await shown(ada, 'Rozerivu is open in another window').waitFor();
    await holdsNothing(ada);
    await shown(second, 'Harbour Works').waitFor();
    await button(second, 'Close join a community').click();
    await button(second, 'Join the call in Ben').click();
    await Promise.all([hears(second), hears(ben)]);

    // The second press falls on the bar that leads back.
    await button(ben, 'Back to the app, the call goes on').dblclick();
    await tab(ben, 'You').click();
    await button(ben, 'Sign out').click();
    await ben.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
    await ben.getByLabel('Email', { exact: true }).waitFor();
    await holdsNothing(ben);
    await shown(second, "Ben isn't in the call any more.").waitFor();
  });

  test('three people of a group talk; who comes later joins from the list, and who goes is gone', async ({
    flow,
  }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    const cleo = await caller(flow, 'cleo');
    await open(ada, 'Weekend hike');
    await button(ada, /^Start a call in Weekend hike/).click();
    await button(ben, 'Join the call in Weekend hike').waitFor();
    await flow.passTime(60_000);
    for (const other of [ben, cleo]) await button(other, 'Join the call in Weekend hike').click();
    await Promise.all([ada, ben, cleo].map((page) => hears(page, 2)));
    await flow.picture('group-call');
    await hangUp(cleo);
    await Promise.all([ada, ben].map((page) => hears(page, 1)));
  });

  test('people meet in a voice channel, and in the call of an event', async ({ flow }) => {
    const people = [await caller(flow, 'ada'), await caller(flow, 'ben')];
    for (const page of people) {
      await tab(page, 'Home').click();
      await button(page, /^Lounge/).click();
      await button(page, 'Join').click();
      // The second comes a minute later.
      await flow.passTime(60_000);
    }
    await Promise.all(people.map((page) => hears(page)));
    for (const page of people) {
      await hangUp(page);
      await button(page, /^Events/).click();
      await button(page, /^Join( —|$)/)
        .first()
        .click();
    }
    await Promise.all(people.map((page) => hears(page)));
    await flow.picture('event-call');
  });

  test('two who call one another at the same moment talk, and neither has missed a call', async ({
    flow,
  }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await open(ben, 'Ada');
    // Neither has heard of the other's call when they press.
    for (const type of ['call-invite-in', 'dm-call-state']) flow.server.mischief.delay(type, 1000);
    await Promise.all([button(ada, 'Call Ben').click(), button(ben, 'Call Ada').click()]);
    await Promise.all([hears(ada), hears(ben)]);
    await flow.passTime(15_000);
    await hearMore(ada, ben);
    await Promise.all([hangUp(ada), hangUp(ben)]);
    for (const page of [ada, ben]) {
      await page.getByText(/^(Incoming|Outgoing) call · 1\ds/).waitFor();
      expect(await page.getByText(/^(Missed call|No answer|Call declined)/).count()).toBe(0);
    }
  });

  test('a call that was over before the server heard of its answer doesn’t ring again', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    await withoutLine(flow, 'Ben', async () => {
      await button(ben, 'Accept').click();
      await Promise.all([hears(ada), hears(ben)]);
      await hangUp(ben);
    });
    await open(ben, 'Ada');
    await say(ben, 'My line broke');
    await hangUp(ada);
    await shown(ada, 'My line broke').waitFor();
    expect(await button(ben, 'Accept').count()).toBe(0);
  });

  test('a caller who gave up while the other phone had no line has left a missed call there', async ({
    flow,
  }) => {
    // They have never written to one another.
    const emil = await caller(flow, 'emil');
    const noor = await caller(flow, 'noor');
    await tab(emil, 'Friends').click();
    await button(emil, 'Call Noor').click();
    await letRing(flow, noor);
    await withoutLine(flow, 'Noor', async () => {
      await button(emil, 'Hang up').click();
      await holdsNothing(emil);
    });
    const missed = button(noor, /^Emil\b.*Missed call/);
    await missed.waitFor();
    await noor.reload();
    await missed.waitFor();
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
    // Long before the phone would find out by itself.
    await shown(ben, 'Ada is no longer there.').waitFor({ timeout: 10_000 });
    await holdsNothing(ben);
  });

  test('whatever is done about a call on a line that has died unnoticed is heard within seconds', async ({
    flow,
  }) => {
    const soon = { timeout: 10_000 };
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await cutUnnoticed(ada);
    await button(ada, 'Call Ben').click();
    await button(ben, 'Accept').waitFor(soon);
    await cutUnnoticed(ben);
    await button(ben, 'Decline').click();
    await shown(ada, 'Your call was declined.').waitFor(soon);

    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    await cutUnnoticed(ada);
    await button(ada, 'Hang up').click();
    await button(ben, 'Accept').waitFor({ state: 'detached', ...soon });

    await button(ada, 'Call Ben').click();
    await letRing(flow, ben);
    await cutUnnoticed(ben);
    await button(ben, 'Accept').click();
    await shown(ada, 'Ringing…').waitFor({ state: 'detached', ...soon });
    await Promise.all([hears(ada), hears(ben)]);
    await hangUp(ben);
  });

  test('a call that nobody answers ends by itself on both sides', async ({ flow }) => {
    const ada = await caller(flow, 'ada');
    const ben = await caller(flow, 'ben');
    await open(ada, 'Ben');
    await open(ben, 'Ada');
    await button(ada, 'Call Ben').click();
    await button(ben, 'Accept').waitFor();
    await flow.passTime(61_000);
    await shown(ben, 'Missed call from Ada').waitFor();
    await shown(ada, 'No answer.').waitFor();
    await ada.getByText(/^No answer · /).waitFor();
    await ben.getByText(/^Missed call · /).waitFor();
    await Promise.all([ada, ben].map(holdsNothing));
  });

  test('who starts the app anew in a call and hangs up first leaves its whole time in the history of both', async ({
    flow,
  }) => {
    const { ada, ben } = await inCall(flow);
    await flow.passTime(5 * 60_000);
    await ben.reload();
    await button(ben, 'Join the call in Ada').click();
    await Promise.all([hears(ada), hears(ben)]);
    await ben.getByText(/^05:\d\d$/).waitFor();
    await ada.goBack();
    await hangUp(ben);
    await ada.getByTestId('call-bar').getByText("Ben isn't in the call any more.").waitFor();
    await button(ada, /^Return to call/).click();
    await shown(ada, "Ben isn't in the call any more.").waitFor();
    await hangUp(ada);
    await ada.getByText(/^Outgoing call · 5m/).waitFor();
    await open(ben, 'Ada');
    await ben.getByText(/^Incoming call · 5m/).waitFor();
  });
});
