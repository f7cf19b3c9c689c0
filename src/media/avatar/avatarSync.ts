// The person's own profile picture: picked, cropped to a square, uploaded, and taken into use with `avatar-commit`.
import type { SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import { byId, fields, text } from '../../gateway/readers';
import type { GatewayBase } from '../../gateway/subsystem';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { log } from '../../platform/log';
import type { Pictures } from '../../platform/mediaFiles/pictures';
import { copyPicked, type Pickers } from '../../platform/storage/pickers';
import { apiOf, createStore } from '../../state/store';
import { MAX_AVATAR_BYTES } from '../../vocabulary/limits';
import { isExpired, isSuccess } from '../file/put';
import type { AvatarRefusal } from '../refusals';
import { compressPicture } from '../send/compressPicture';
import type { RunningSends } from '../send/runningSends';
import { avatarSends, FILE_LIVE_WAIT_MS } from '../sends';
import type { PutGrant, RelayFileIo } from '../types';
import { AVATAR_EDGE, type ChooseSquare, type SquareCrop } from './crop';

const QUALITIES = [0.9, 0.8, 0.7, 0.6, 0.5, 0.4];
/** Grants carry no id, so there is one request at a time, under this key. */
const WISH = 'avatar';

const frames = {
  'avatar-upload-grant': fields({ url: text, headers: byId(text) }),
};

export interface AvatarHosts extends Pick<GatewayBase, 'sender' | 'awaitLive' | 'clock'> {
  readonly pickers: Pickers;
  readonly pictures: Pictures;
  readonly io: Pick<RelayFileIo, 'putCipher'>;
  readonly sends: Pick<RunningSends, 'track'>;
  /** Whether the server keeps profile pictures; asked at the moment of use. */
  readonly isOffered: () => boolean;
}

export function createAvatarSync(hosts: AvatarHosts) {
  const { pickers, pictures, io, sends, isOffered } = hosts;
  const send = hosts.sender(avatarSends);
  /** The change in progress for the account that is signed in; one of an earlier account may still be ending. */
  const current = createStore<AbortSignal | null>(null);
  const grants = new Waiters<PutGrant | null, SentBy<typeof avatarSends>>({ ...hosts, send });

  const pick = () =>
    pickers.pick({ what: 'pictures', multiple: false }).catch((error: unknown) => {
      log.warn('[avatar] could not open the picker', error);
      return [];
    });

  const drawSquare = async (file: Blob, { x, y, size }: SquareCrop): Promise<Blob> => {
    const edge = { w: AVATAR_EDGE, h: AVATAR_EDGE };
    const drawing = await pictures.draw(file, edge, { x, y, w: size, h: size });
    try {
      return await compressPicture(drawing, QUALITIES, MAX_AVATAR_BYTES);
    } finally {
      drawing.close();
    }
  };

  const put = async (picture: Blob, grant: PutGrant, signal: AbortSignal): Promise<AvatarRefusal | null> => {
    const status = await io.putCipher(picture, grant, { signal });
    if (isSuccess(status)) return null;
    log.warn('[avatar] the upload was refused', status);
    return isExpired(status) ? 'expired' : 'failed';
  };

  /** Null when the picture was set, when none was chosen, and when the person signed out meanwhile. */
  const run = async (chooseSquare: ChooseSquare, signal: AbortSignal): Promise<AvatarRefusal | null> => {
    const [picked] = await pick();
    if (!picked || signal.aborted) return null;
    const file = await copyPicked(picked);
    const isUnreadable = (error: unknown) => {
      log.warn('[avatar] could not read the picked image', error);
      return null;
    };
    const size = await pictures.sizeOf(file).catch(isUnreadable);
    if (signal.aborted) return null;
    if (!size) return 'unreadable';
    const square = await chooseSquare(file, size);
    if (!square || signal.aborted) return null;
    const picture = await drawSquare(file, square).catch(isUnreadable);
    if (signal.aborted) return null;
    if (!picture) return 'unreadable';
    // The server takes no other type, and Safari can't write this one.
    if (picture.type !== 'image/webp') return 'unsupported';
    if (picture.size > MAX_AVATAR_BYTES) return 'too-large';

    const grant = await grants.ask(WISH, {
      frame: { type: 'avatar-upload-request', size: picture.size, mime: picture.type },
      liveMs: FILE_LIVE_WAIT_MS,
      offline: null,
    });
    if (signal.aborted) return null;
    if (!grant) return 'offline';
    const refusal = await put(picture, grant, signal).catch((error: unknown): AvatarRefusal => {
      if (!signal.aborted) log.warn('[avatar] could not upload', error);
      return 'failed';
    });
    if (signal.aborted) return null;
    if (!refusal) send({ type: 'avatar-commit' });
    return refusal;
  };

  const api = apiOf(
    current,
    {
      async setAvatar(chooseSquare: ChooseSquare): Promise<AvatarRefusal | null> {
        if (!isOffered()) return 'unavailable';
        if (current.get()) return null;
        const work = sends.track();
        current.set(work.signal);
        try {
          return await run(chooseSquare, work.signal);
        } finally {
          work.end();
          if (current.get() === work.signal) current.reset();
        }
      },
      clearAvatar: () => void send({ type: 'avatar-clear' }),
    },
    () => ({ busy: current.get() !== null }),
  );

  const handlers: Handlers<typeof frames> = {
    'avatar-upload-grant': ({ url, headers }) => void grants.end(WISH, { url, headers }),
  };
  return createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      current.reset();
      grants.endAll(null);
    },
  });
}
