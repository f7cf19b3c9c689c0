import { locateRef, post } from '../practice-server/chats/threadFrames';
import { announce } from '../practice-server/communities/communityFrames';
import { communitiesIn } from '../practice-server/communities/communityRecords';
import { seedLeaveRequest } from '../practice-server/time/companySeed';
import { replaced, timeOf } from '../practice-server/time/companyTime';
import { tellLeave } from '../practice-server/time/leaveViews';
import { attach, choose } from './attaching';
import { fingerOn } from './finger';
import { expect, shown, test } from './harness';
import { picture, recordVideo, textFile, video } from './sender';
import { accountOf, act, back, button, field, open, openCompany, pictures, say, tab } from './steps';

test('a sheet or dialog that opens under a finger ignores presses that were not meant for it', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  await flow.signedIn('ben');
  const finger = await fingerOn(ada);
  await open(ada, 'Ben');
  await say(ada, 'Held');
  // Only a message that the server has stored has actions.
  await shown(ada, 'Delivered').waitFor();
  await finger.down(shown(ada, 'Held'));
  await ada.getByRole('dialog', { name: 'Message actions' }).waitFor();
  await finger.up();

  // The sheet ignored the release of the finger, and the second tap doesn't answer the question that the first one
  // opens.
  await finger.tapTwice(button(ada, 'Delete'));
  await shown(ada, 'Delete message?').waitFor();
  await button(ada, 'Delete').click();
  await shown(ada, 'Held').waitFor({ state: 'detached' });
});

test('after the menu of a message, a keyboard that was open returns, but none that was closed', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  const screen = await ada.context().newCDPSession(ada);
  await open(ada, 'Ben');
  const menu = ada.getByRole('dialog', { name: 'Message actions' });
  const isWritingAfterMenu = async (height: number, code = '') => {
    const phone = { screenWidth: 412, screenHeight: 915, deviceScaleFactor: 0, mobile: true };
    await screen.send('Emulation.setDeviceMetricsOverride', { ...phone, width: 412, height });
    await field(ada).focus();
    await screen.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229, code });
    await finger.down(shown(ada, 'Morning! Are we still on for lunch?'));
    await menu.waitFor();
    await finger.up();
    await ada.goBack();
    await menu.waitFor({ state: 'detached' });
    // The focus follows a little later.
    await ada.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
    return field(ada).evaluate((element) => element === document.activeElement);
  };
  expect(await isWritingAfterMenu(615)).toBe(true);
  expect(await isWritingAfterMenu(915)).toBe(false);
  // A real keyboard leaves the whole screen free.
  expect(await isWritingAfterMenu(915, 'KeyA')).toBe(true);
});

test('a touch area that reaches beyond the screen makes the page no wider', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  await tab(ada, 'Home').click();
  await tab(ada, 'Lakeside Club').click();
  await open(ada, 'general');
  await say(ada, '/nap');
  await ada.getByText(/respond to \/nap in time/).waitFor();
  expect(await ada.evaluate(() => innerWidth)).toBe(ada.viewportSize()!.width);
});

test('the second tap of a double tap doesn’t press what the first one has brought there', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  await tab(ada, 'Messages').click();
  await open(ada, 'Ben');
  await finger.tapTwice(button(ada, 'Pick an emoji'));
  await button(ada, 'Show the keyboard').waitFor();
  expect(await field(ada).inputValue()).toBe('');

  const pick = () => act(ada, 'Morning! Are we still on for lunch?', 'Select messages');
  await pick();
  await finger.tapTwice(button(ada, 'Copy 1 message'));
  // This button can be clicked only if the second tap has started no call.
  await button(ada, 'Call Ben').click({ trial: true });
  await pick();
  await finger.tapTwice(button(ada, 'Stop selecting'));
  await button(ada, 'Back').click({ trial: true });
  expect(await field(ada).isVisible()).toBe(true);
});

test('after a tap beside a sheet has closed it, the page scrolls at once', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  await ada.setViewportSize({ width: 412, height: 640 });
  await tab(ada, 'You').click();
  const status = ada.getByRole('button', { name: /^Set a custom status/ });
  const placeOf = async () => (await status.boundingBox())!.y;
  const before = await placeOf();
  await status.click();
  const sheet = ada.getByRole('dialog');
  await sheet.waitFor();
  await finger.tapAndScroll({ x: 200, y: 120 }, () => sheet.waitFor({ state: 'detached' }));
  await expect.poll(placeOf).toBeLessThan(before);
});

test('a picture that two fingers have enlarged leaves the page and a call in their usual size', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const ben = await flow.signedIn('ben', { permissions: ['microphone'] });
  const finger = await fingerOn(ada);
  const scale = () => ada.evaluate(() => visualViewport!.scale);
  await open(ada, 'Ben');
  await attach(ada, 'Photos & videos', [picture('Lake', 900, 600)]);
  await button(ada, 'Send').click();
  const enlarge = async () => {
    await pictures(ada).click();
    await finger.spread(ada.getByTestId('lightbox-stage'));
    await expect.poll(scale).toBeGreaterThan(1);
  };
  await enlarge();
  await button(ada, 'Close image').click();
  await expect.poll(scale).toBe(1);

  await enlarge();
  await open(ben, 'Ada');
  await button(ben, 'Call Ada').click();
  await button(ada, 'Accept').waitFor();
  await expect.poll(scale).toBe(1);
});

test('two fingers that enlarge a message start no reply to it', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  await open(ada, 'Ben');
  const message = shown(ada, 'Morning! Are we still on for lunch?');
  // Until the conversation is drawn, only the hidden row that opened it has this text.
  await message.waitFor();
  await finger.spread(message);
  await expect.poll(() => ada.evaluate(() => visualViewport!.scale)).toBeGreaterThan(1);
  expect(await ada.getByText(/^Replying to/).count()).toBe(0);
});

test('a message with a long line of code is answered by a swipe, and again by the next one', async ({
  flow,
}) => {
  const { hub } = flow.server;
  const [me, ben] = [accountOf(flow, 'Ada'), accountOf(flow, 'Ben')];
  const body = `\`\`\`\n${'wave '.repeat(40)}\n\`\`\``;
  post(locateRef(ben, `dm:${me.id}`, hub)!, { fromUserId: ben.id, body }, hub);
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  await open(ada, 'Ben');
  for (let time = 0; time < 2; time++) {
    await finger.swipe(ada.locator('[data-row]', { hasText: 'wave wave' }));
    await button(ada, 'Cancel reply').click();
  }
});

test('a conversation stays under a finger that pulls it, and follows its end under one that rests near it', async ({
  flow,
}) => {
  const { hub } = flow.server;
  const [me, ben] = [accountOf(flow, 'Ada'), accountOf(flow, 'Ben')];
  const place = locateRef(ben, `dm:${me.id}`, hub)!;
  const send = (body: string) => post(place, { fromUserId: ben.id, body }, hub);
  const long = 'sunny with a breeze '.repeat(20);
  for (let i = 0; i < 100; i++) send(`${i} ${long.slice(0, [6, 12, 80, 6, 160, 20, 300, 6, 50][i % 9])}`);
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  const line = ada.getByText(/^95 /).last();
  const lineAt = async () => (await line.boundingBox())!.y;

  await open(ada, 'Ben');
  const before = await lineAt();
  const arrived = ada.getByText(/^Oak sunny/).last();
  const pulled = await finger.pull(line, () => {
    send(`Oak ${long}`);
    return expect.poll(lineAt).toBeGreaterThan(before + 100);
  });
  await arrived.waitFor({ state: 'attached' });
  // The first pixels of a pull don't scroll.
  expect(Math.abs((await lineAt()) - before - pulled)).toBeLessThan(40);
  await finger.up();

  await back(ada);
  await open(ada, 'Ben');
  await finger.pull(line, async () => {});
  send('Hello there');
  const newest = shown(ada, 'Hello there');
  const awayFromEnd = () =>
    newest.evaluate((text) => text.closest('[data-row]')!.parentElement!.parentElement!.scrollTop);
  await expect.poll(awayFromEnd).toBe(0);
  await finger.up();
});

test('a download that is pressed twice is not cancelled by the second press', async ({ flow }) => {
  const { mischief } = flow.server;
  mischief.slowDown('GET /media/down/:link', 1_000_000);
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  const finger = await fingerOn(ben);
  await attach(ada, 'Photos & videos', [video('Ice.webm', await recordVideo(ada))]);
  await button(ada, 'Send').click();
  await finger.tapTwice(button(ben, /^Download video Ice.webm/));
  await button(ben, /^Play video Ice.webm/).waitFor();

  // The server deletes a file sent this way when its download is cancelled, so a second try would fail.
  mischief.features = { unifiedFiles: false };
  for (const page of [ada, ben]) await page.reload();
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await button(ada, 'Attach a photo or video or a file').click();
  const press = () => ada.getByRole('menuitem', { name: 'Send a file' }).click();
  await choose(ada, press, [textFile('Plan.txt', 'Skates, tea '.repeat(100_000))]);
  const download = button(ben, 'Download');
  await finger.tapAsItGoes(download, () => download.tap());
  await ada.getByText(/Delivered$/).waitFor();
});

test('a tap just after a channel has gone opens the one that was under the finger', async ({ flow }) => {
  const { world, hub } = flow.server;
  const club = [...communitiesIn(world).values()].find(({ name }) => name === 'Lakeside Club')!;
  const ada = await flow.signedIn('ada');
  await tab(ada, 'Home').click();
  const finger = await fingerOn(ada);
  await finger.tapLate(button(ada, /^counting\b/), async () => {
    club.channels = club.channels.filter(({ name }) => name !== 'general');
    announce(club, hub);
    await button(ada, /^general\b/).waitFor({ state: 'detached' });
  });
  await expect.poll(() => ada.getByTestId('thread-title').textContent()).toBe('counting');
});

test('on a stalled phone, “Approve” decides the request that was under the finger, or none', async ({
  flow,
}) => {
  const { hub, world } = flow.server;
  const company = [...communitiesIn(world).values()].find(({ name }) => name === 'Harbour Works')!;
  const { leaveRequests } = timeOf(company);
  const ben = accountOf(flow, 'Ben').id;
  for (const note of ['Ice', 'Sea', 'Sun', 'Fog']) seedLeaveRequest(company, ben, note, world.now());
  const ada = await flow.signedIn('ada');
  const finger = await fingerOn(ada);
  const processor = await ada.context().newCDPSession(ada);
  const slowDown = (rate: number) => processor.send('Emulation.setCPUThrottlingRate', { rate });
  await openCompany(ada, 'Approvals');
  // These lines come last and push the buttons down.
  for (const line of ['Balance after', 'Also out then']) await ada.getByText(line).nth(3).waitFor();
  // New rows ignore presses until they could be read.
  const approve = button(ada, 'Approve').nth(1);
  await expect.poll(() => approve.evaluate((it) => getComputedStyle(it).pointerEvents)).not.toBe('none');
  const [first, meant, , last] = await ada.getByText(/^“(Ice|Sea|Sun|Fog)”$/).allTextContents();
  const withdraw = async (shown = '') => {
    const request = leaveRequests.find(({ note }) => shown === `“${note}”`)!;
    replaced(leaveRequests, { ...request, state: 'cancelled' });
    tellLeave(company, request, hub);
    await ada.getByText(shown, { exact: true }).waitFor({ state: 'detached' });
  };
  const approved = () =>
    leaveRequests.filter(({ state, note }) => state === 'approved' && note).map(({ note }) => `“${note}”`);

  await slowDown(4);
  await finger.tapLate(approve, async () => {
    await withdraw(first);
    await ada.evaluate(() => {
      const until = performance.now() + 400;
      while (performance.now() < until);
    });
    await withdraw(last);
  });
  await expect.poll(approved).toEqual([meant]);
});
