import type { Frame } from './contracts';

/**
 * What a synchroniser does with each type of frame. The frames are checked for their type alone; the
 * handlers name the fields they read, and a frame without them ends in the guard around every handler.
 */
export type Handlers = Readonly<Record<string, (frame: never) => void>>;

export function dispatch(handlers: Handlers, frame: Frame): void {
  if (Object.hasOwn(handlers, frame.type)) handlers[frame.type]?.(frame as never);
}
