// What Android phones do otherwise than computers: their loudspeakers, their cameras, and screens that turn.
import { androidCaller, caller, hangUp, hears, lastOpened, pauseCamera } from './callers';
import { expect, shown, test } from './harness';
import { button, field, open } from './steps';

test('a call is heard at the ear or on the speaker, and shows no frozen face or sideways film', async ({
  flow,
}) => {
  const ada = await androidCaller(flow, 'ada');
  const ben = await caller(flow, 'ben');
  await open(ada, 'Ben');
  await button(ada, 'Call Ben').click();
  await button(ben, 'Accept').click();
  await Promise.all([hears(ada), hears(ben)]);
  const places = { ear: 'Fake Audio Input 2', speaker: 'Fake Audio Input 1' };
  await expect.poll(() => lastOpened(ada, 'audio')).toBe(places.ear);
  await flow.picture('android-call');
  await button(ada, 'Turn the speaker on').click();
  await expect.poll(() => lastOpened(ada, 'audio')).toBe(places.speaker);

  await button(ada, 'Turn the camera on').click();
  const face = button(ben, 'Ada').locator('video');
  await face.waitFor();
  await pauseCamera(ada, true);
  await face.waitFor({ state: 'detached' });
  await pauseCamera(ada, false);
  await face.waitFor();
  await button(ben, 'Ada').click();
  const fullScreen = () => ben.evaluate(() => document.fullscreenElement?.tagName);
  const rotate = async () => {
    // Ignored for a moment, as all buttons that have just appeared.
    await button(ben, 'Rotate to landscape').click();
    return fullScreen();
  };
  await expect.poll(rotate).toBe('HTML');
  await button(ben, 'Back to everyone').click();
  await expect.poll(fullScreen).toBeUndefined();
  await hangUp(ada);

  await field(ada).waitFor();
  await button(ada, 'Attach a photo or video or a file').click();
  await ada.getByRole('menuitem', { name: 'Camera' }).click();
  await button(ada, 'Take photo').click({ trial: true });
  // The main one of the two on the back.
  await expect.poll(() => lastOpened(ada, 'video')).toBe('fake_device_1');
  await button(ada, 'Take photo').hover();
  await ada.mouse.down();
  // On a busy machine, the first seconds are encoded late.
  await shown(ada, '0:06').waitFor();
  const devtools = await ada.context().newCDPSession(ada);
  await devtools.send('Emulation.setDeviceMetricsOverride', {
    width: 915,
    height: 412,
    deviceScaleFactor: 1,
    mobile: true,
    screenOrientation: { type: 'landscapePrimary', angle: 90 },
  });
  await shown(ada, 'Recording stopped when the phone was turned.').waitFor();
  await ada.mouse.up();
  await ada.getByTestId('camera-send').click();
  await button(ada, /^Play video/).waitFor();
});
