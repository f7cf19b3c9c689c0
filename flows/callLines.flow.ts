import { describe } from 'vitest';
import {
  caller,
  changeNetwork,
  connectionsMade,
  cutUnnoticed,
  hangUp,
  hearMore,
  hears,
  holdsNothing,
  inCall,
  letRing,
  test,
  withoutLine,
} from './callers';
import { expect, shown } from './harness';
import { button, open, say, tab } from './steps';

describe('calls whose connections break', () => {
  test('a call survives a lost connection to the server, turns another caller away, and takes a reloaded phone back', async ({
    flow,
  }) => {
    const outage = [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/];
    const { ada, ben } = await inCall(flow, outage);
    await flow.outage(async () => {
      await hearMore(ada, ben);
    });
    await hearMore(ada, ben);

    // A third person who calls now is turned away without disturbing the call.
    const cleo = await caller(flow, 'cleo');
    await tab(cleo, 'Friends').click();
    await button(cleo, 'Call Ada').click();
    await shown(cleo, 'Your call was declined.').waitFor();
    await hearMore(ada, ben);

    const spoken = ada.locator('body > [aria-live]').getByText('No longer in the call: Ben');
    await Promise.all([spoken.waitFor({ state: 'attached' }), ben.reload()]);
    await button(ben, 'Join the call in Ada').waitFor();
    await shown(ada, 'No longer in the call: Ben').waitFor();
    await holdsNothing(ben);
    await button(ben, 'Join the call in Ada').click();
    await Promise.all([hears(ada), hears(ben)]);
    await hangUp(ben);
    await hangUp(ada);
    // The history has one entry, although Ben left the call and came back.
    await ada.getByText(/^Outgoing call/).waitFor();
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

  test('a call that the caller gave up while the other phone was offline shows there as missed', async ({
    flow,
  }) => {
    // These two have no conversation yet: the missed call has to create one.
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

  test('whatever people press in a call takes effect within seconds, even on a connection that died unnoticed', async ({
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

  test('a friend who was cut off and calls again rings, although this phone still is in the old call', async ({
    flow,
  }) => {
    const { ada, ben } = await inCall(flow);
    // Ada's phone doesn't hear that Ben waits for her, and so can't just join him.
    flow.server.mischief.swallow('dm-call-state', Number.POSITIVE_INFINITY);
    await cutUnnoticed(ada);
    await hangUp(ada);
    await changeNetwork(ada);
    await say(ada, 'Bad line, I’ll call again');
    await shown(ada, 'Delivered').waitFor();
    await button(ada, 'Call Ben').click();
    await button(ben, 'Accept').click();
    await Promise.all([hears(ada), hears(ben)]);

    await ada.reload();
    await tab(ada, 'Friends').click();
    await button(ada, 'Call Ben').click();
    await button(ben, 'Accept').click();
    await Promise.all([hears(ada), hears(ben)]);
    await hangUp(ada);
  });

  test('a phone that changes the network goes on with its call and its messages within seconds', async ({
    flow,
  }) => {
    const soon = { timeout: 10_000 };
    const { ada, ben } = await inCall(flow);
    const made = await connectionsMade(ben);
    await changeNetwork(ada);
    await expect.poll(() => connectionsMade(ben), soon).toBeGreaterThan(made);
    await Promise.all([hears(ada), hears(ben)]);
    await Promise.all([hangUp(ada), hangUp(ben)]);
    await changeNetwork(ada);
    await say(ada, 'On the train now');
    await shown(ada, 'Delivered').waitFor(soon);
  });
});
