import { beforeEach, expect, test, vi } from 'vitest';
import { ServiceOwner } from '../../media/service/serviceOwner';
import { CallService, callServiceTypes } from './callService';

const owner = new ServiceOwner();
const show = vi.fn(async (_: object) => {});
const stop = vi.fn(async () => {});
let title: string | null;
let service: CallService;
beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  title = 'Tom & Ann';
  service = new CallService({
    serviceOwner: owner,
    foregroundService: { show, stop },
    title: () => title,
  });
});

test('the service begins once the call is answered, with the devices that the call uses', () => {
  const call = { phase: 'active', micGranted: true, cameraOn: true } as const;
  expect([
    callServiceTypes(call),
    callServiceTypes({ ...call, phase: 'ringing-out' }),
    callServiceTypes({ ...call, micGranted: false, cameraOn: false }),
  ]).toEqual([['microphone', 'camera'], [], []]);
});

test('the service runs until the end of the call, whatever the camera does', async () => {
  service.follow(['microphone']);
  await vi.waitFor(() => expect(owner.get()).toEqual({ owner: 'call', callServiceUp: true }));
  service.follow(['microphone', 'camera']);
  service.follow(['microphone']);
  service.follow(['microphone', 'camera']);
  await vi.waitFor(() => expect(show).toHaveBeenCalledTimes(2));
  expect(show).toHaveBeenLastCalledWith(
    expect.objectContaining({ body: 'In a call with Tom &amp; Ann', devices: ['microphone', 'camera'] }),
  );
  expect(stop).not.toHaveBeenCalled();
  service.follow([]);
  await vi.waitFor(() => expect(owner.get().owner).toBeNull());
  expect(stop).toHaveBeenCalledOnce();
});

test('the call goes on when the system refuses the service', async () => {
  show.mockRejectedValueOnce(new Error('not from the background'));
  service.follow(['microphone']);
  await vi.waitFor(() => expect(show).toHaveBeenCalledOnce());
  expect(owner.get()).toEqual({ owner: 'call', callServiceUp: false });
  service.follow([]);
  await vi.waitFor(() => expect(owner.get().owner).toBeNull());
});
