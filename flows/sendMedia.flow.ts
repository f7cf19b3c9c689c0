import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { attach, choose } from './attaching';
import { expect, removed, shown, stored, test } from './harness';
import { picture, recordVideo, textFile, video } from './sender';
import { back, button, field, open, pictures, say, tab } from './steps';

const PUT = 'PUT /media/up/:link';
/** What the browser logs when a test makes an upload fail. */
const spoiled = { expected: [/ERR_EMPTY_RESPONSE|ERR_CONNECTION|ERR_FAILED|status of 413/] };

const send = (page: Page) => button(page, 'Send').click();

test('picked pictures, videos and files arrive at a friend, in a group and in a channel', async ({
  flow,
}) => {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  const film = video('Ice.webm', await recordVideo(ada));
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await attach(ada, 'Photos & videos', [picture('Lake', 900, 600), picture('Hills', 600, 900, 1), film]);
  await field(ada).fill('This morning');
  await send(ada);
  await shown(ben, 'This morning').waitFor();
  await pictures(ben).nth(1).waitFor();
  await button(ben, /^Download video Ice.webm/).waitFor();

  await back(ada);
  await back(ben);
  await open(ada, 'Weekend hike');
  await open(ben, 'Weekend hike');
  await attach(ada, 'File', [textFile('Plan.txt', 'Skates, tea')]);
  await send(ada);
  await button(ben, 'Download Plan.txt').waitFor();

  await back(ada);
  await back(ben);
  for (const page of [ada, ben]) {
    await tab(page, 'Home').click();
    await open(page, 'counting');
  }
  await attach(ada, 'Photos & videos', [picture('Channel', 300, 300, 2)]);
  await send(ada);
  await pictures(ben).waitFor();
});

test('files of which the phone names another date later are sent, and the screen stays on only while they move', async ({
  flow,
  onTestFinished,
}) => {
  const outage = { expected: [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/] };
  const [ada, ben] = [await flow.signedIn('ada', outage), await flow.signedIn('ben', outage)];
  const folder = await mkdtemp(join(tmpdir(), 'rozerivu-picked-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const names = ['Plan.txt', 'List.txt'];
  const paths = names.map((name) => join(folder, name));
  for (const path of paths) await writeFile(path, 'Skates, tea');
  await ada.evaluate(() => {
    const { request } = navigator.wakeLock;
    navigator.wakeLock.request = async (...type) => {
      Object.assign(window, { wasKeptAwake: true });
      return request.apply(navigator.wakeLock, type);
    };
  });
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await button(ada, 'Attach a photo or video or a file').click();
  const picker = ada.waitForEvent('filechooser');
  await ada.getByRole('menuitem', { name: 'File' }).click();
  await (await picker).setFiles(paths);
  for (const name of names) await button(ada, `Remove ${name}`).waitFor();
  for (const path of paths) await utimes(path, 0, 0);
  const wasKeptAwake = () => ada.evaluate(() => 'wasKeptAwake' in window);
  await flow.outage(async () => {
    await send(ada);
    await button(ada, 'Cancel this upload').waitFor();
    expect(await wasKeptAwake()).toBe(false);
  });
  for (const name of names) await button(ben, `Download ${name}`).waitFor();
  expect(await wasKeptAwake()).toBe(true);
});

test('the camera takes a photo by a tap and a video by a longer press, and both go out at once', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', { permissions: ['camera', 'microphone'] });
  const ben = await flow.signedIn('ben');
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await field(ada).fill('Look');
  await button(ada, 'Attach a photo or video or a file').click();
  await ada.getByRole('menuitem', { name: 'Camera' }).click();
  await button(ada, 'Take photo').tap();
  await ada.getByLabel('The photo you took').waitFor();
  await ada.getByLabel('Caption').fill('Look at this');
  await ada.getByTestId('camera-send').click();
  await shown(ben, 'Look at this').waitFor();
  await pictures(ben).waitFor();
  expect(await field(ada).inputValue()).toBe('');

  await button(ada, 'Take a photo or video').click();
  // A press before the camera is ready does nothing.
  await button(ada, 'Take photo').click({ trial: true });
  await button(ada, 'Take photo').hover();
  await ada.mouse.down();
  await shown(ada, '0:01').waitFor();
  await ada.mouse.up();
  await shown(ada, 'Video · 0:01').waitFor();
  await ada.getByTestId('camera-send').click();
  await button(ben, /^Download video video-/).waitFor();
});

test('an upload that is cut off goes on, and one that fails waits for a second try', async ({ flow }) => {
  const ada = await flow.signedIn('ada', spoiled);
  const ben = await flow.signedIn('ben');
  const { mischief } = flow.server;
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  const plan = (name: string) => textFile(name, 'Skates, tea '.repeat(100_000));

  mischief.breakAfter(PUT, 300_000);
  await attach(ada, 'File', [plan('Cut.txt')]);
  await send(ada);
  await button(ben, 'Download Cut.txt').waitFor();

  mischief.reply(PUT, () => ({ status: 413 }));
  await attach(ada, 'File', [plan('Failed.txt')]);
  await say(ada, 'The plan');
  await shown(
    ada,
    "The upload didn't finish. Your attachments are still here — tap send to retry.",
  ).waitFor();
  expect(await field(ada).inputValue()).toBe('The plan');
  await send(ada);
  await button(ben, 'Download Failed.txt').waitFor();
  expect(await ben.getByText('The plan', { exact: true }).count()).toBe(1);
});

test('an upload can be cancelled, and after a reload its message waits in the composer', async ({ flow }) => {
  const ada = await flow.signedIn('ada', spoiled);
  const ben = await flow.signedIn('ben');
  const { mischief } = flow.server;
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  mischief.slowDown(PUT, 2000);
  await attach(ada, 'Photos & videos', [picture('Lake', 900, 600)]);
  await say(ada, 'Not yet');
  await ada.getByText(/^Uploading \d+%$/).waitFor();
  await removed(ada, 'rozerivu.drafts.v1');
  await button(ada, 'Cancel this upload').click();
  await button(ada, 'Remove Lake.webp').waitFor();
  expect(await field(ada).inputValue()).toBe('Not yet');
  await stored(ada, 'rozerivu.drafts.v1');

  await say(ada, 'Now');
  await ada.getByText(/^Uploading \d+%$/).waitFor();
  await stored(ada, 'rozerivu.unfinishedSends.v1');
  await removed(ada, 'rozerivu.drafts.v1');
  await ada.reload();
  mischief.slowDown(PUT, 0);
  // The unsent message is a draft now, which a further reload doesn't lose.
  for (const isLast of [false, true]) {
    await open(ada, 'Ben');
    await button(ada, 'Remove Lake.webp').waitFor();
    await expect.poll(() => field(ada).inputValue()).toBe('Now');
    await stored(ada, 'rozerivu.drafts.v1');
    if (!isLast) await ada.reload();
  }
  await send(ada);
  await pictures(ben).waitFor();
  expect(await ben.getByText('Not yet', { exact: true }).count()).toBe(0);
});

test('on a server whose messages take no files, a file goes straight to the friend', async ({ flow }) => {
  const { mischief } = flow.server;
  mischief.features = { unifiedFiles: false };
  const [ada, ben] = [await flow.signedIn('ada', spoiled), await flow.signedIn('ben')];
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  const sendFile = async (name: string) => {
    await button(ada, 'Attach a photo or video or a file').click();
    const press = () => ada.getByRole('menuitem', { name: 'Send a file' }).click();
    await choose(ada, press, [textFile(name, 'Skates, tea '.repeat(100_000))]);
  };
  // A reload ends this kind of upload for good.
  mischief.slowDown(PUT, 60_000);
  await sendFile('Cut.txt');
  await ada.getByText(/Uploading…$/).waitFor();
  await stored(ada, 'rozerivu.begunUploads.v1');
  await ada.reload();
  await open(ada, 'Ben');
  for (const page of [ada, ben]) await page.getByText(/Cancelled$/).waitFor();

  mischief.slowDown(PUT, 0);
  await sendFile('Plan.txt');
  await button(ben, 'Download').click();
  await ben.getByText(/Downloaded$/).waitFor();
  await ada.getByText(/Delivered$/).waitFor();
});

test('a profile picture is seen by friends, and signing out names what would be lost', async ({ flow }) => {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  await tab(ada, 'You').click();
  await button(ada, 'Profile').click();
  await choose(ada, () => button(ada, 'Add a picture').click(), [picture('Me', 400, 300)]);
  await button(ada, 'Larger').click();
  await button(ada, 'Use picture').click();
  await button(ada, 'Remove picture').waitFor();
  const seen = () => ben.locator('img[src*="/avatars/"], [style*="/avatars/"]').count();
  await expect.poll(seen).toBeGreaterThan(0);

  await back(ada);
  await tab(ada, 'Messages').click();
  await open(ada, 'Weekend hike');
  await attach(ada, 'Photos & videos', [picture('Secret', 300, 300)]);
  await ada.getByRole('radio', { name: 'Direct only' }).click();
  await send(ada);
  await pictures(ada).waitFor();
  await back(ada);
  await tab(ada, 'You').click();
  await button(ada, 'Sign out').click();
  await ada.getByText(/What you sent as Direct only is kept on this phone alone/).waitFor();
});
