import { expect, test, vi } from 'vitest';

/** Chromium's imitations of microphones, under the names that they have on a phone. */
const names = new Map([
  ['Fake Default Audio Input', 'Default'],
  ['Fake Audio Input 1', 'Speakerphone'],
  ['Fake Audio Input 2', 'Headset earpiece'],
]);

test('on a phone, a call moves to the earpiece, the speaker, and a headset that comes and goes', async () => {
  const userAgentData = { platform: 'Android', mobile: true };
  Object.defineProperty(navigator, 'userAgentData', { value: userAgentData, configurable: true });
  const { mediaDevices } = navigator;
  const list = mediaDevices.enumerateDevices.bind(mediaDevices);
  const listing = vi
    .spyOn(mediaDevices, 'enumerateDevices')
    .mockImplementation(async () =>
      (await list()).map((one) => ({ ...one.toJSON(), label: names.get(one.label) ?? one.label })),
    );
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  const opened: MediaStreamTrack[] = [];
  const opening = vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation(async (wanted) => {
    const stream = await open(wanted);
    opened.push(...stream.getTracks());
    return stream;
  });
  const place = () => names.get(opened.at(-1)?.label ?? '');

  // They look at the browser when they load.
  const { callAudio } = await import('./callAudio');
  const { mediaStreams, stopTracks } = await import('../capture/mediaStreams');
  const reports: unknown[] = [];
  callAudio.onDevices((report) => reports.push(report));
  callAudio.start();
  callAudio.forceSpeaker(false);
  const microphone = await mediaStreams.openMicrophone();
  await expect.poll(place).toBe('Headset earpiece');
  callAudio.forceSpeaker(true);
  await expect.poll(place).toBe('Speakerphone');
  callAudio.forceSpeaker(false);
  await expect.poll(place).toBe('Headset earpiece');
  // The headset can't be used at once.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  opening.mockRejectedValueOnce(new Error('not yet'));
  names.set('Fake Audio Input 1', 'Bluetooth headset');
  await expect.poll(place, { timeout: 5000 }).toBe('Bluetooth headset');
  names.set('Fake Audio Input 1', 'Speakerphone');
  await expect.poll(place, { timeout: 5000 }).toBe('Headset earpiece');
  expect(reports).toEqual(['["EARPIECE"]', '["BLUETOOTH","EARPIECE"]', '["EARPIECE"]']);
  // Only the call's own microphone stays open.
  await expect
    .poll(() => opened.filter(({ readyState }) => readyState === 'live'))
    .toEqual(microphone.getTracks());

  // The next microphone takes the sound away from the earpiece again. What is heard begins anew, as part of the call.
  const heard = vi.spyOn(HTMLMediaElement.prototype, 'play');
  const end = mediaStreams.playAudio(microphone.getAudioTracks()[0]!);
  callAudio.startRingback();
  const ending = vi.spyOn(AudioContext.prototype, 'close');
  const player = heard.mock.contexts[0] as HTMLMediaElement;
  await expect.poll(() => player.currentTime).toBeGreaterThan(0);
  const another = await mediaStreams.openMicrophone();
  expect([player.currentTime, player.paused]).toEqual([0, false]);
  await expect.poll(() => player.currentTime).toBeGreaterThan(0);
  await expect.poll(place).toBe('Headset earpiece');
  expect(ending).toHaveBeenCalledOnce();
  callAudio.stopRingback();
  end();
  callAudio.stop();
  stopTracks(microphone);
  stopTracks(another);

  // A call that ends while the phone looks for headsets leaves the next one its own report.
  const listed = listing.getMockImplementation()!;
  const late = vi.fn(() => {
    callAudio.stop();
    return listed();
  });
  listing.mockImplementationOnce(late);
  callAudio.start();
  await vi.waitUntil(() => late.mock.results[0]?.value);
  reports.length = 0;
  callAudio.start();
  await expect.poll(() => reports).toEqual(['["EARPIECE"]']);
  callAudio.stop();
});
