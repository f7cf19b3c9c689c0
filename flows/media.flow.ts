import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { communitiesIn } from '../practice-server/communities/communityRecords';
import { mediaIn } from '../practice-server/media/mediaRecords';
import type { ChatPlace } from '../src/vocabulary/chat/places';
import { attach } from './attaching';
import { expect, type Flow, shown, stored, test } from './harness';
import { picture, recordVideo, startSender, textFile, video } from './sender';
import { accountOf, act, button, field, open, pictures, tab } from './steps';

function channelNamed({ server }: Flow, name: string): ChatPlace {
  for (const { id: communityId, channels } of communitiesIn(server.world).values()) {
    const channel = channels.find((one) => one.name === name);
    if (channel) return { kind: 'channel', id: channel.id, communityId };
  }
  throw new Error(`There is no channel ${name}`);
}

/** The file that the phone saves when `press` runs. */
async function savedBy(page: Page, press: () => Promise<void>) {
  const saving = page.waitForEvent('download');
  await press();
  const download = await saving;
  return { name: download.suggestedFilename(), bytes: (await readFile(await download.path())).length };
}

/** Deletes all videos and files as the browser may do by itself. */
const deleteFiles = (page: Page) =>
  page.evaluate(async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('media');
    for await (const name of (folder as unknown as { keys(): AsyncIterable<string> }).keys()) {
      if (name.includes('.file')) await folder.removeEntry(name);
    }
  });

test('a friend’s pictures, video and file are seen, paged through, played and saved', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  const film = video('Ice.webm', await recordVideo(ada));
  const ben = await startSender(flow, 'Ben');
  await open(ada, 'Ben');
  const dm = { kind: 'dm', id: accountOf(flow, 'Ada').id } as const;
  const lakes = [0, 1, 2].map((light) => picture(`Lake ${light}`, 900, 600, light));

  await ben.send(dm, lakes, 'This morning');
  await pictures(ada).nth(2).waitFor();
  await pictures(ada).nth(1).click();
  await shown(ada, '2/3').waitFor();
  await button(ada, 'Next image').click();
  await shown(ada, 'Lake 2.png').waitFor();
  expect(await button(ada, 'Next image').isDisabled()).toBe(true);
  // So many new messages push the picture's message out of the list; the open picture must still be there to save.
  for (let i = 0; i < 40; i++) await ben.send(dm, [], `Line ${i}`);
  await pictures(ada).first().waitFor({ state: 'detached' });
  const saved = await savedBy(ada, () => button(ada, 'Save image to device').click());
  expect(saved).toEqual({ name: 'Lake 2.png', bytes: lakes[2]!.bytes });
  await shown(ada, 'Saved to your device.').waitFor();
  await button(ada, 'Close image').click();

  await ben.send(dm, [film, textFile('Plan.txt', 'Skates, tea')]);
  await button(ada, /^Download video Ice.webm/).click();
  await button(ada, /^Play video Ice.webm/).click();
  const playsOn = () => ada.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0);
  await playsOn();
  await button(ada, 'Full screen').click();
  await ada.waitForFunction(() => document.fullscreenElement?.tagName === 'VIDEO');
  await playsOn();
  await ada.evaluate(() => document.exitFullscreen());
  await button(ada, /^Play video Ice.webm/).waitFor();
  await button(ada, 'Download Plan.txt').click();
  // Texts aren't shown but saved.
  await savedBy(ada, () => button(ada, 'Open Plan.txt').click());
  await ada.getByTestId('media-file-card').getByText('Saved to your device.').waitFor();
  expect(await savedBy(ada, () => button(ada, 'Save to… Plan.txt').click())).toEqual({
    name: 'Plan.txt',
    bytes: 11,
  });
  await deleteFiles(ada);
  await button(ada, 'Open Plan.txt').click();
  await shown(ada, "That file isn't on this phone any more.").waitFor();
  await button(ada, 'Download Plan.txt').waitFor();

  await button(ada, 'More for Ben').click();
  await button(ada, 'Media gallery').click();
  await button(ada, 'Picture 2, open full screen').click();
  await button(ada, 'Show in chat').click();
  await expect.poll(() => pictures(ada).count()).toBe(3);
  ben.end();
});

test('a file that would fill the phone is refused, what is typed is still kept, and the file comes once there is room', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const devtools = await ada.context().newCDPSession(ada);
  const makeRoom = (quotaSize?: number) =>
    devtools.send('Storage.overrideQuotaForOrigin', { origin: flow.address, quotaSize });
  await makeRoom(30_000_000);
  const ben = await startSender(flow, 'Ben');
  await ben.send({ kind: 'dm', id: accountOf(flow, 'Ada').id }, [
    textFile('Log.txt', 'x'.repeat(20_000_000)),
  ]);
  await open(ada, 'Ben');
  await button(ada, 'Download Log.txt').click();
  await ada.getByText('No room left on this device').waitFor();
  await field(ada).fill('Too large for me');
  await stored(ada, 'rozerivu.drafts.v1');
  await ada.reload();
  await open(ada, 'Ben');
  expect(await field(ada).inputValue()).toBe('Too large for me');
  await makeRoom();
  await button(ada, 'Download Log.txt').click();
  await button(ada, 'Open Log.txt').waitFor();
  ben.end();
});

test('a stranger’s picture in a channel waits for a tap, and is forwarded to a group', async ({ flow }) => {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  const noor = await startSender(flow, 'Noor');
  await tab(ada, 'Home').click();
  await open(ada, 'counting');
  await noor.send(channelNamed(flow, 'counting'), [picture('Hills', 600, 600)]);
  await button(ada, 'Load image').click();
  // The picture ignores presses for a moment where the "Load image" button was, so this one goes to its corner.
  await act(ada, pictures(ada), 'Forward', { x: 12, y: 12 });
  await button(ada, /^Group Weekend hike/).click();
  await shown(ada, 'Forwarded to Weekend hike').waitFor();
  await open(ben, 'Weekend hike');
  await pictures(ben).waitFor();
  noor.end();
});

test('a picture that the server no longer has comes from a device that does', async ({ flow }) => {
  const ben = await startSender(flow, 'Ben');
  await ben.send({ kind: 'dm', id: accountOf(flow, 'Ada').id }, [picture('Lake', 900, 600)]);
  const media = mediaIn(flow.server.world);
  await expect.poll(() => [...media.values()].some(({ message }) => message)).toBe(true);
  for (const one of media.values()) delete one.copy;

  const ada = await flow.signedIn('ada');
  await open(ada, 'Ben');
  await button(ada, 'Image expired on the server. Request it again').click();
  await pictures(ada).waitFor();
  ben.end();
});

test('what is sent as "Direct only" goes from phone to phone and is never stored on the server', async ({
  flow,
}) => {
  const ben = await flow.signedIn('ben');
  await open(ben, 'Ada');
  await attach(ben, 'Photos & videos', [picture('Lake', 900, 600)]);
  await attach(ben, 'File', [textFile('Plan.txt', 'Skates, tea')]);
  await ben.getByRole('radio', { name: 'Direct only' }).click();
  await button(ben, 'Send').click();
  const told = ben.getByTestId('media-direct-line');
  const isWaiting = () =>
    told.getByText('Waiting for Ada — keep Rozerivu open until it’s delivered', { exact: true }).waitFor();
  await isWaiting();

  const ada = await flow.signedIn('ada');
  await open(ada, 'Ben');
  await pictures(ada).waitFor();
  // Ada has the picture, but not the file yet.
  await isWaiting();
  await button(ada, 'Get File').click();
  await button(ada, 'Open Plan.txt').waitFor();
  await told.getByText('Delivered', { exact: true }).waitFor();
  const held = [...mediaIn(flow.server.world).values()].map(({ content, copy }) => content ?? copy);
  expect(held).toEqual([undefined, undefined]);
});
