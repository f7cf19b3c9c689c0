import type { Frame, FrameHandler } from './contracts';

/**
 * What a synchroniser does with each type of frame. The frames are checked for their type alone; the
 * handlers name the fields they read, and a frame without them ends in the guard around every handler.
 */
export type Handlers = Readonly<Record<string, (frame: never) => void>>;

const everything = () => true;

/** Hands each frame to its handler, if it has one and the frame is `meant` for it. */
export function dispatcher(
  handlers: Handlers,
  meant: (frame: Frame) => boolean = everything,
): FrameHandler['handle'] {
  const byType = new Map(Object.entries(handlers));
  const handle = (frame: Frame) => {
    const handler = byType.get(frame.type);
    if (handler && meant(frame)) handler(frame as never);
  };
  return Object.assign(handle, { types: [...byType.keys()] });
}

/**
 * Tells for each type of frame who hears it, in their order. Most synchronisers know a few types only, and
 * asking all of them about every frame would cost more than what is done with it.
 */
export function audiences(all: readonly FrameHandler[]): (type: string) => readonly FrameHandler[] {
  const types = new Set(all.flatMap(({ handle }) => handle.types ?? []));
  const hearing = (type?: string) =>
    all.filter(({ handle }) => !handle.types || (type !== undefined && handle.types.includes(type)));
  const byType = new Map([...types].map((type) => [type, hearing(type)]));
  const rest = hearing();
  return (type) => byType.get(type) ?? rest;
}
