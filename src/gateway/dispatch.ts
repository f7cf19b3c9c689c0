import type { Frame } from './contracts';

/**
 * What a synchroniser does with each type of frame. The frames are checked for their type alone; the
 * handlers name the fields they read, and a frame without them ends in the guard around every handler.
 */
export type Handlers = Readonly<Record<string, (frame: never) => void>>;

/** Hands each frame to its handler, if it has one. Every frame meets all synchronisers, so this must be quick. */
export function dispatcher(handlers: Handlers): (frame: Frame) => void {
  const byType = new Map(Object.entries(handlers));
  return (frame) => byType.get(frame.type)?.(frame as never);
}
