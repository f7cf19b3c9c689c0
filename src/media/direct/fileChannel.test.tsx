import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { concat } from '../../e2e/bytes';
import { systemClock } from '../../platform/clock';
import { connectPeer } from '../../platform/network/webrtc';
import { createFakeRooms } from '../doubles/rooms';
import { FileChannel, type FileChannelOptions } from './fileChannel';
import type { FileChannelError } from './fileChannelError';

const file = new Uint8Array(4_800_001).map((_, i) => i * 7 + (i >> 12));
const agreed = { transferId: 'm', size: file.length, sha256: bytesToHex(sha256(file)) };

const open: FileChannel[] = [];
afterEach(() => {
  for (const channel of open.splice(0)) channel.close();
});

type Fields = Partial<FileChannelOptions>;

/** Both ends of a transfer, each with how it ended; `held`: what the receiver has kept of earlier ones. */
function transfer({ held = [] as Uint8Array[], send = {} as Fields, receive = {} as Fields } = {}) {
  const hosts = { clock: systemClock, openSocket: createFakeRooms(), connectPeer };
  const room = { serverUrl: 'ws://x', room: 'r', name: 'phone', joinToken: null, getSessionId: () => null };
  const run = (options: object) => {
    const moved: number[] = [];
    const end = new Promise<string>((settle) => {
      const channel = new FileChannel(
        {
          ...room,
          ...agreed,
          iceServers: [],
          onProgress: (bytes: number) => moved.push(bytes),
          onDone: () => settle('done'),
          onError: ({ kind, resumable }: FileChannelError) =>
            settle(`${kind}${resumable ? ', resumable' : ''}`),
          ...options,
        } as unknown as FileChannelOptions,
        hosts,
      );
      open.push(channel);
      channel.start();
    });
    return { moved, end };
  };
  const sender = run({
    role: 'send',
    fileName: 'plan.txt',
    chunkSize: 16_384,
    repeatMetaMs: 5,
    readChunk: async (from: number, length: number) => file.slice(from, from + length),
    ...send,
  });
  const names: unknown[] = [];
  const receiver = run({
    role: 'receive',
    getResumeOffset: async () => concat(...held).length,
    writeChunk: (bytes: Uint8Array) => void held.push(bytes),
    hashReceived: async () => bytesToHex(sha256(concat(...held))),
    finalize: async () => {},
    onMeta: ({ name }: { name?: string }) => names.push(name),
    ...receive,
  });
  return { held, names, sender, receiver, ends: Promise.all([sender.end, receiver.end]) };
}

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

test('a file gets across whole, and both ends know how far it is', async () => {
  const { held, names, sender, receiver, ends } = transfer();
  expect(await ends).toEqual(['done', 'done']);
  expect([bytesToHex(sha256(concat(...held))), names]).toEqual([agreed.sha256, ['plan.txt']]);
  expect(receiver.moved.at(-1)).toBe(file.length);
  expect(sender.moved).toEqual(sender.moved.toSorted((a, b) => a - b));
});

test('after a break the next channel goes on with the bytes that are there', async () => {
  const held: Uint8Array[] = [];
  const writeChunk = (bytes: Uint8Array) => {
    if (held.length === 100) throw new Error('the disk is busy');
    held.push(bytes);
  };
  const broken = transfer({ held, receive: { writeChunk } });
  expect(await broken.ends).toEqual(['aborted, resumable', 'connection, resumable']);
  const { ends, receiver } = transfer({ held });
  expect(await ends).toEqual(['done', 'done']);
  expect(receiver.moved[0]).toBe(100 * 16_384);
});

test('only the very file that was agreed on is kept and confirmed', async () => {
  let kept = false;
  const finalize = async () => {
    kept = true;
  };
  const damaged = async (from: number, length: number) => file.slice(from, from + length).fill(0, 0, 1);
  const wrong = transfer({ send: { readChunk: damaged }, receive: { finalize } });
  expect(await wrong.ends).toEqual(['aborted, resumable', 'hash-mismatch']);
  expect(kept).toBe(false);
  const refused = transfer({ receive: { finalize: () => Promise.reject(new Error('no room')) } });
  expect(await refused.ends).toEqual(['aborted, resumable', 'connection, resumable']);
  const other = transfer({ send: { sha256: 'another' } });
  expect(await other.ends).toEqual(['aborted, resumable', 'protocol']);
});
