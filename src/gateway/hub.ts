// Where the synchronisers of the gateway and of all subsystems come together: the connection sees one hub, the
// screens one set of apis.

import { attempt } from '../platform/faults';
import { log } from '../platform/log';
import type { ConnectionSyncs, Frame } from './contracts';
import { connectionFrames } from './line/frames';
import type { Reader } from './readers';
import type { ApisOf, Synchronisers } from './subsystem';
import type { Synchroniser } from './synchroniser';

export interface Hub<Syncs extends Synchronisers> extends ConnectionSyncs {
  /** Always the same object; each member is a getter that gives the synchroniser's current api. */
  readonly apis: ApisOf<Syncs>;
  /** Calls the listener once per frame, however many synchronisers the frame changed. */
  subscribe(listener: () => void): () => void;
  dispose(): void;
}

interface Known {
  readonly read: Reader<object>;
  /** The synchronisers that handle this type. Asking every one about each frame would cost more than handling it. */
  readonly heardBy: (readonly [name: string, sync: Synchroniser<object>])[];
}

export function createHub<Syncs extends Synchronisers>(synchronisers: Syncs): Hub<Syncs> {
  const named = Object.entries(synchronisers);
  const frames = new Map<string, Known>(
    Object.entries(connectionFrames).map(([type, read]) => [type, { read, heardBy: [] }]),
  );
  for (const [name, sync] of named) {
    for (const [type, read] of Object.entries(sync.frames)) {
      const known = frames.get(type) ?? { read, heardBy: [] };
      if (known.read !== read) throw new Error(`"${name}" has a reader of its own for ${type} frames`);
      known.heardBy.push([name, sync]);
      frames.set(type, known);
    }
  }

  // Whoever looks for something that doesn't show finds it here. Once is enough: the server may send the same every second.
  const told = new Set<string>();
  const tell = (type: string, why: string) => {
    const text = `[gateway] a ${type} frame ${why}`;
    if (told.has(text)) return;
    told.add(text);
    log.warn(text);
  };

  /** The fields for want of which the frame that is being read, or parts of it, can't be used. */
  const lacking = new Set<string>();
  const lack = (field: string) => void lacking.add(field);

  const apis = Object.defineProperties(
    {} as ApisOf<Syncs>,
    Object.fromEntries(named.map(([name, sync]) => [name, { enumerable: true, get: sync.get }])),
  );

  return {
    apis,
    subscribe(listener) {
      const ends = named.map(([, sync]) => sync.subscribe(listener));
      return () => {
        for (const end of ends) end();
      };
    },
    read(frame) {
      const { type } = frame;
      const known = frames.get(type);
      if (!known) {
        tell(type, 'is of no type that this version knows');
        return frame;
      }
      const read = known.read(frame, lack);
      if (!read || lacking.size > 0) {
        const whose = read ? 'has parts that lack what they need' : 'lacks what it needs';
        tell(type, `${whose}: ${[...lacking].join(', ')}`);
        lacking.clear();
      }
      return (read ?? null) as Frame | null;
    },
    offer(frame) {
      for (const [name, sync] of frames.get(frame.type)?.heardBy ?? []) {
        attempt(`[gateway] handler ${name} failed on ${frame.type}`, () => sync.handle(frame));
      }
    },
    reset() {
      for (const [name, sync] of named) attempt(`[gateway] reset of ${name} failed`, () => sync.reset());
    },
    restoreOutbox(entries) {
      for (const [, sync] of named) sync.restoreOutbox?.(entries);
    },
    outboxDropped(entries) {
      for (const [, sync] of named) sync.outboxDropped?.(entries);
    },
    hello: () => Object.assign({}, ...named.map(([, sync]) => sync.hello?.())),
    dispose() {
      for (const [, sync] of named) sync.dispose();
    },
  };
}
