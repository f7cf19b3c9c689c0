import { describe } from 'vitest';
import {
  caller,
  cameraOf,
  hangUp,
  hearMore,
  hears,
  holdsNothing,
  inCall,
  letRing,
  seesPictures,
  test,
} from './callers';
import { fingerOn } from './finger';
import { expect, shown } from './harness';
import { button, open, tab } from './steps';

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
    // The pictures of the second one can't be sent: it is the browser's imitation of a depth camera.
    for (const name of ['fake_device_1', 'fake_device_2']) {
      await button(ada, 'Switch camera').click();
      await expect.poll(() => cameraOf(ada)).toBe(name);
    }
    await seesPictures(ben);

    const scale = () => ada.evaluate(() => visualViewport!.scale);
    await button(ada, 'Ben').click();
    await (await fingerOn(ada)).spread(button(ada, 'Ben, full screen'));
    await expect.poll(scale).toBeGreaterThan(1);
    await ada.keyboard.press('Escape');
    await expect.poll(scale).toBe(1);

    await ben.goBack();
    await tab(ben, 'Friends').click();
    await hearMore(ben);
    await button(ben, /^Return to call/).click();
    await hangUp(ben);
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
    // People who leave within a second of meeting count as never having met.
    await flow.passTime(10_000);

    // The second click hits the bar that leads back to the call.
    await button(ben, 'Back to the app, the call goes on').dblclick();
    await tab(ben, 'You').click();
    await button(ben, 'Sign out').click();
    await ben.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
    await ben.getByLabel('Email', { exact: true }).waitFor();
    await holdsNothing(ben);
    await shown(second, 'No longer in the call: Ben').waitFor();
  });

  test('three people of a group talk; latecomers join from the list, and people who hang up disappear', async ({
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
      // The second person joins a minute later.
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

  test('after a reload during a call, the history of both still shows the whole length of the call', async ({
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
    await ada.getByTestId('call-bar').getByText('No longer in the call: Ben').waitFor();
    await button(ada, /^Return to call/).click();
    await shown(ada, 'No longer in the call: Ben').waitFor();
    await hangUp(ada);
    await ada.getByText(/^Outgoing call · 5m/).waitFor();
    await open(ben, 'Ada');
    await ben.getByText(/^Incoming call · 5m/).waitFor();
  });
});
