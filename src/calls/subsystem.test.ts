import { expect, test, vi } from 'vitest';
import { openSession } from '../../practice-server/people/sessions';
import { startPractice } from '../../practice-server/practiceDevice';
import { startDevice } from '../gateway/doubles/device';
import { createCalls } from './subsystem';

test('a call rings at the friend until its caller gives up', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const practice = await startPractice();
  const join = async (name: string) => {
    const { token } = openSession(practice.world, practice.userId(name));
    const { url } = practice.server;
    const device = startDevice(url, { token, outbox: [] }, (gateway) => createCalls(gateway).synchronisers);
    await vi.waitFor(() => expect(device.isAuthed).toBe(true));
    return device;
  };
  const [ada, ben] = [await join('ada'), await join('ben')];
  const ringing = () => ben.syncs.calls.incomingCall?.from.userId;
  ada.syncs.calls.inviteToCall(practice.userId('ben'), 'room', 'video');
  await vi.waitFor(() => expect(ringing()).toBe(practice.userId('ada')));
  ada.syncs.calls.cancelCall(practice.userId('ben'), 'room');
  await vi.waitFor(() => expect(ringing()).toBeUndefined());
  for (const device of [ada, ben]) device.end();
  await practice.end();
  vi.restoreAllMocks();
});
