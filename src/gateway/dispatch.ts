import type { Source } from '../state/fieldStore';
import type { Frame, FrameHandler, Synchroniser } from './contracts';
import type { ServerFrames } from './frames/server';

/** What a synchroniser does with each type of frame. */
export type Handlers = { readonly [T in keyof ServerFrames]?: (frame: ServerFrames[T]) => void };

export interface SynchroniserParts<Api> {
  readonly source: Source;
  readonly api: () => Api;
  readonly handlers: Handlers;
  /** Frames of these types may also be for somebody else. */
  readonly isMeant?: (frame: Frame) => boolean;
  readonly reset: () => void;
  readonly dispose?: () => void;
}

export function createSynchroniser<Api>(parts: SynchroniserParts<Api>): Synchroniser<Api> {
  const { source, api, isMeant, reset, dispose = () => {} } = parts;
  const handlers: ReadonlyMap<string, (frame: never) => void> = new Map(Object.entries(parts.handlers));
  const handle = (frame: Frame) => {
    const handler = handlers.get(frame.type);
    if (handler && (!isMeant || isMeant(frame))) handler(frame as never);
  };
  return {
    get api() {
      return api();
    },
    handle: Object.assign(handle, { types: [...handlers.keys()] }),
    reset,
    subscribe: source.subscribe,
    dispose,
  };
}

/**
 * Tells for each type of frame who hears it, in their order. Most synchronisers know a few types only, and
 * asking all of them about every frame would cost more than what is done with it.
 */
export function audiences(
  all: readonly (FrameHandler & Pick<Synchroniser<unknown>, 'handle'>)[],
): (type: string) => readonly FrameHandler[] {
  const byType = new Map<string, FrameHandler[]>();
  for (const handler of all) {
    for (const type of handler.handle.types) byType.set(type, [...(byType.get(type) ?? []), handler]);
  }
  return (type) => byType.get(type) ?? [];
}
