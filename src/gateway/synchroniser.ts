import type { Readable } from '../state/store';
import type { Frame, OutboxEntry } from './contracts';
import type { ReadBy, Reader } from './readers';

/** How the frames of each type are read. Whoever hears the same type shares its one reader. */
export type FrameReaders = Readonly<Record<string, Reader<object>>>;

/** The client-side state of one feature area, fed by the server's frames. */
export interface Synchroniser<Api extends object> extends Readable<Api> {
  /** State and actions for the screens: a new object exactly when something shown has changed. */
  readonly api: Api;
  /** The readers of the frames that it acts on, and of no others. */
  readonly frames: FrameReaders;
  /** Takes frames that were read. */
  handle(frame: Frame): void;
  /** Puts the state of the account back to its beginnings. */
  reset(): void;
  /** Ends timers and registrations for good. */
  dispose(): void;
  /** What the app can do by it, as fields of each hello. */
  hello?(): object;
  /** Takes in the texts, and what else it settles, that were sent maybe before the app started. */
  restoreOutbox?(entries: readonly OutboxEntry[]): void;
  /** Marks sends as failed that will never go out. */
  outboxDropped?(entries: readonly OutboxEntry[]): void;
}

/** What is done with the frames of each type. */
export type Handlers<Frames extends FrameReaders> = {
  readonly [Type in keyof Frames]?: (frame: ReadBy<Frames[Type]>) => void;
};

interface SynchroniserParts<Api extends object, Frames extends FrameReaders> {
  readonly api: Readable<Api>;
  /** Readers for at least what is handled. */
  readonly frames: Frames;
  readonly handlers: Handlers<Frames>;
  /** Frames of these types may also be for somebody else. */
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
