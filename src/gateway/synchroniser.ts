import type { Readable } from '../state/store';
import type { Frame, OutboxEntry } from './contracts';
import type { ReadBy, Reader } from './readers';

/** One reader for each frame type, shared by all synchronisers that handle the type. */
export type FrameReaders = Readonly<Record<string, Reader<object>>>;

/** The client-side state of one feature area, fed by the server's frames. */
export interface Synchroniser<Api extends object> extends Readable<Api> {
  /** State and actions for the screens: a new object exactly when something shown has changed. */
  readonly api: Api;
  /** The readers of the frame types that this synchroniser handles, and of no others. */
  readonly frames: FrameReaders;
  /** Takes a frame that its reader has checked. */
  handle(frame: Frame): void;
  /** Forgets everything about the account. */
  reset(): void;
  /** Ends timers and registrations for good. */
  dispose(): void;
  /** What the app supports thanks to this synchroniser, as fields of the hello frame. */
  hello?(): object;
  /**
   * Called at each sign-in with the unconfirmed texts and other `kept` frames, and the `later` ones that wait, also those
   * of an earlier run.
   */
  restoreOutbox?(entries: readonly OutboxEntry[]): void;
  /** Marks texts as failed that will no longer be sent automatically. */
  outboxDropped?(entries: readonly OutboxEntry[]): void;
}

/** One handler for each frame type, called with the frame as it was read. */
export type Handlers<Frames extends FrameReaders> = {
  readonly [Type in keyof Frames]?: (frame: ReadBy<Frames[Type]>) => void;
};

interface SynchroniserParts<Api extends object, Frames extends FrameReaders> {
  readonly api: Readable<Api>;
  /** Has a reader for each type in `handlers`; others are ignored. */
  readonly frames: Frames;
  readonly handlers: Handlers<Frames>;
  /** False for a frame of a handled type that is meant for another synchroniser. */
  readonly isMeant?: (frame: Frame) => boolean;
  readonly hello?: () => object;
  readonly reset: () => void;
  readonly dispose?: () => void;
}

function readerOf(frames: FrameReaders, type: string): Reader<object> {
  const reader = frames[type];
  if (!reader) throw new Error(`Nobody reads the ${type} frames that are handled`);
  return reader;
}

export function createSynchroniser<Api extends object, Frames extends FrameReaders>(
  parts: SynchroniserParts<Api, Frames>,
): Synchroniser<Api> {
  const { isMeant, hello, reset, dispose = () => {} } = parts;
  const { get, subscribe } = parts.api;
  const handlers: ReadonlyMap<string, (frame: never) => void> = new Map(Object.entries(parts.handlers));
  return {
    get,
    subscribe,
    get api() {
      return get();
    },
    frames: Object.fromEntries([...handlers.keys()].map((type) => [type, readerOf(parts.frames, type)])),
    handle(frame) {
      const handler = handlers.get(frame.type);
      if (handler && (!isMeant || isMeant(frame))) handler(frame as never);
    },
    reset,
    dispose,
    ...(hello ? { hello } : {}),
  };
}
