import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import type { DataChannel } from '../../platform/network/webrtc';
import { createFakeRooms } from '../doubles/rooms';
import { FileChannel } from './fileChannel';
import type { FileLine } from './fileEnds';
import { decodeControlFrame, type FileFrame } from './fileFrames';
import { FileReceiver } from './fileReceiver';
import { FileSender } from './fileSender';

const agreed = { transferId: 'm', size: 8_388_608, sha256: 'aa' };

function line() {
  const clock = createFakeClock();
  const said: FileFrame[] = [];
  const ended: unknown[] = [];
  const own: FileLine = {
    clock,
    say: (frame) => said.push(frame),
    progress() {},
    succeed: () => ended.push('done'),
    fail: (error) => ended.push(error),
  };
  return { ...own, clock, said, ended };
}

test('a control frame is read without its invalid options, and dropped when it is invalid itself', () => {
  const meta = { t: 'meta', transferId: 'm', size: 1, sha256: 'aa' };
  const cases: [unknown, object | null][] = [
    [{ ...meta, mime: 5 }, meta],
    [{ ...meta, size: -1 }, null],
    [
      { t: 'resume', offset: 0 },
      { t: 'resume', offset: 0 },
    ],
    [{ t: 'resume', offset: 1.5 }, null],
    [{ t: 'abort', reason: {} }, { t: 'abort' }],
    [{ t: 'toString' }, null],
    [[], null],
  ];
  for (const [sent, read] of cases) expect(decodeControlFrame(JSON.stringify(sent))).toEqual(read);
  expect(decodeControlFrame('{')).toBeNull();
});

test('the receiver takes the agreed file from the agreed sender, and not a byte more', async () => {
  const own = line();
  const written: number[] = [];
  const receiver = new FileReceiver(
    {
      ...agreed,
      role: 'receive',
      getResumeOffset: async () => agreed.size - 10,
      writeChunk: (bytes) => void written.push(bytes.length),
      hashReceived: async () => agreed.sha256,
      finalize: async () => {},
    },
    own,
  );
  const meta: FileFrame = { t: 'meta', ...agreed };
  await expect(receiver.take({ ...meta, size: 5 })).rejects.toMatchObject({ kind: 'protocol' });
  await receiver.take(meta);
  // The sender repeats `meta` until the answer arrives.
  await receiver.take(meta);
  expect(own.said).toEqual([{ t: 'resume', offset: agreed.size - 10 }]);
  await expect(receiver.take({ ...meta, transferId: 'other' })).rejects.toThrow('transferId mismatch');
  await receiver.takeBytes(new Uint8Array(4));
  await expect(receiver.takeBytes(new Uint8Array(7))).rejects.toThrow('over-run');
  expect(written).toEqual([4]);
  expect(() => receiver.take({ t: 'resume', offset: 0 })).toThrow('unexpected frame resume on receiver');
});

test('the sender repeats what it offers, and never has more than some megabytes under way', async () => {
  const own = line();
  const channel = {
    readyState: 'open',
    bufferedAmount: 0,
    send(data: Uint8Array) {
      channel.bufferedAmount += data.length;
    },
  };
  const readChunk = async (_: number, length: number) => new Uint8Array(length);
  const sender = new FileSender({ ...agreed, role: 'send', repeatMetaMs: 1000, readChunk }, own);
  sender.open(channel as unknown as DataChannel);
  await own.clock.advance(2500);
  sender.take({ t: 'resume', offset: 0 });
  sender.take({ t: 'resume', offset: 5000 });
  await own.clock.advance(1000);
  expect(own.said.map(({ t }) => t)).toEqual(['meta', 'meta', 'meta']);
  expect([channel.bufferedAmount, sender.moved]).toEqual([4_194_304, 0]);
  channel.bufferedAmount = 0;
  await own.clock.advance(100);
  expect([sender.moved, sender.isComplete]).toEqual([4_194_304, false]);
  expect(own.said.at(-1)).toEqual({ t: 'eof' });
  channel.bufferedAmount = 0;
  expect(sender.isComplete).toBe(true);
  sender.take({ t: 'done' });
  sender.stop();
  expect([own.ended, own.clock.pending]).toEqual([['done'], 0]);
});

test('a channel that no other device joins ends by itself', async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const clock = createFakeClock();
  const connectPeer = () => {
    throw new Error('nobody is there');
  };
  const ended: string[] = [];
  const channel = new FileChannel(
    {
      ...agreed,
      role: 'send',
      serverUrl: 'ws://x',
      room: 'r',
      name: 'phone',
      joinToken: null,
      getSessionId: () => null,
      iceServers: [],
      readChunk: async () => new Uint8Array(),
      onProgress() {},
      onDone: () => ended.push('done'),
      onError: ({ message }) => ended.push(message),
    },
    { clock, openSocket: createFakeRooms(), connectPeer },
  );
  channel.start();
  await clock.advance(55_000);
  expect(ended).toEqual([]);
  await clock.advance(5000);
  expect(ended).toEqual(['stalled: no data for 60s']);
  await clock.advance(250);
  expect(clock.pending).toBe(0);
});
