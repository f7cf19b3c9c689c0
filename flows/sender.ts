// A device without screens that sends pictures, videos and files as the app does.
import { createHash } from 'node:crypto';
import type { Page } from 'playwright-core';
import { rgbaToThumbHash } from 'thumbhash';
import { frozenLake, png } from '../practice-server/media/drawnPicture';
import { openSession } from '../practice-server/people/sessions';
import { startDevice } from '../src/gateway/doubles/device';
import { createKeyHost } from '../src/media/doubles/keyHost';
import { createFileIo } from '../src/media/file/fileIo';
import { createUploads } from '../src/media/send/upload';
import { mediaSends } from '../src/media/sends';
import { TransferHolds } from '../src/media/service/transferHolds';
import { createMediaStore } from '../src/media/store/mediaStore';
import { createHeldCopies } from '../src/media/sync/heldCopies';
import { createMediaSync } from '../src/media/sync/mediaSync';
import type { PreparedMedia } from '../src/media/types';
import { createFakeAppState } from '../src/platform/doubles/appState';
import { createMemoryFolder } from '../src/platform/doubles/files';
import { openDownload } from '../src/platform/network/http';
import { type ChatPlace, refOf } from '../src/vocabulary/chat/places';
import { newId } from '../src/vocabulary/ids';
import type { Flow } from './flow';
import { accountOf } from './steps';

const uploadBlob = async (
  url: string,
  body: Blob,
  { headers }: { headers?: Readonly<Record<string, string>> } = {},
) => (await fetch(url, { method: 'PUT', headers, body })).status;

function prepare(name: string, mime: string, contents: Uint8Array<ArrayBuffer>) {
  const file = new Blob([contents], { type: mime });
  const sha256 = createHash('sha256').update(contents).digest('hex');
  return { id: newId(), name, mime, file, bytes: file.size, sha256 };
}

/** A picture of a frozen lake; `light`, from 0 to 3, chooses its colours. */
export function picture(name: string, w: number, h: number, light = 0): PreparedMedia {
  const colorAt = (x: number, y: number) => {
    const [r, g, b] = frozenLake(x, y);
    const turned = [
      [r, g, b],
      [b, r, g],
      [g, b, r],
      [b, g, r],
    ][light % 4]!;
    return turned as unknown as ReturnType<typeof frozenLake>;
  };
  const [tw, th] = [Math.ceil(w / 20), Math.ceil(h / 20)];
  const small = Array.from({ length: tw * th }, (_, i) => [
    ...colorAt((i % tw) / tw, Math.floor(i / tw) / th),
    255,
  ]);
  const blurhash = Buffer.from(rgbaToThumbHash(tw, th, small.flat())).toString('base64');
  const contents = new Uint8Array(png(w, h, (x, y) => colorAt(x / w, y / h)));
  return { ...prepare(`${name}.png`, 'image/png', contents), w, h, blurhash };
}

export const textFile = (name: string, text: string): PreparedMedia => ({
  ...prepare(name, 'text/plain', new TextEncoder().encode(text)),
  kind: 'file',
});

export const video = (name: string, contents: Uint8Array<ArrayBuffer>): PreparedMedia => ({
  ...prepare(name, 'video/webm', contents),
  kind: 'file',
  video: { w: 320, h: 180, durationMs: 2000 },
});

export interface Sender {
  /** Uploads the files, and then sends a message with them. */
  send(place: ChatPlace, items: readonly PreparedMedia[], text?: string): Promise<void>;
  end(): void;
}

export async function startSender(flow: Flow, displayName: string): Promise<Sender> {
  const { world, url } = flow.server;
  const { token } = openSession(world, accountOf(flow, displayName).id);
  let uploads!: ReturnType<typeof createUploads>;
  const device = startDevice(url, { token, outbox: [] }, ({ clock, ...gateway }) => {
    const folder = createMemoryFolder();
    const store = createMediaStore({ media: () => folder, clock });
    const io = createFileIo({ clock, media: () => folder, transfers: { uploadBlob, openDownload } });
    const media = createMediaSync({
      ...gateway,
      send: gateway.sender(mediaSends),
      ...createHeldCopies({ store, io, appState: createFakeAppState(), whenIdle: async () => {} }),
      clock,
      deviceKeys: createKeyHost(),
      onMediaUnsent() {},
    });
    uploads = createUploads({ sync: media.api, io, store, holds: new TransferHolds() });
    return { media };
  });
  const ticking = setInterval(() => void device.clock.advance(10), 10);
  const { syncs } = device;
  await new Promise<void>((ready) => {
    let heard = 0;
    // Called once when the device is connected, and once when its key is registered.
    const leave = syncs.media.onKeysArrived(() => {
      if (++heard < 2) return;
      leave();
      ready();
    });
  });

  return {
    async send(place, items, text = '') {
      const result = await uploads.upload({ ref: refOf(place), items });
      if (!result.ok) throw new Error(`The server took nothing: ${result.reason}`);
      const extras = { attachments: result.media.attachments, ...result.media.keys };
      device.chat(place).send(text, extras);
    },
    end() {
      clearInterval(ticking);
      device.end();
    },
  };
}

/** Two seconds of a moving square, recorded in the page. */
export async function recordVideo(page: Page): Promise<Uint8Array<ArrayBuffer>> {
  const text = await page.evaluate(async () => {
    const canvas = document.createElement('canvas');
    [canvas.width, canvas.height] = [320, 180];
    const pen = canvas.getContext('2d')!;
    const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: 'video/webm' });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    const ended = new Promise((done) => recorder.addEventListener('stop', done));
    recorder.start();
    const start = performance.now();
    for (let now = 0; now < 2000; now = performance.now() - start) {
      pen.fillStyle = '#245';
      pen.fillRect(0, 0, 320, 180);
      pen.fillStyle = '#fc6';
      pen.fillRect(now / 8, 60, 60, 60);
      await new Promise(requestAnimationFrame);
    }
    recorder.stop();
    await ended;
    const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer());
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  });
  return new Uint8Array(Buffer.from(text, 'base64'));
}
