// The network between one device and the server, with the faults of a real one.

import type { AddressInfo } from 'node:net';
import { connect, createServer, type Socket } from 'node:net';

type Way = 'up' | 'down';

/** A connection of the device, and the one that carries its data on to the server. */
interface Link {
  readonly ends: Readonly<Record<Way, Socket>>;
  /** Data that is held back while this direction is silent; null while data passes. */
  readonly held: Record<Way, Buffer[] | null>;
  /** How many more bytes pass before the connection breaks, possibly in the middle of a frame. */
  readonly left: Record<Way, number>;
}

export interface Line {
  readonly url: string;
  /** Counts everything that happens on the line, which shows when it is quiet. */
  readonly activity: number;
  /** Whether data from the device is held back. It may still arrive after the device has sent it again. */
  readonly holdsBack: boolean;
  cut(): void;
  cutAfter(way: Way, bytes: number): void;
  /** Keeps the connections open, but lets nothing through. */
  still(...ways: readonly Way[]): void;
  /** Ends all faults. Data that was held back arrives late, even on connections that the device has given up. */
  release(): void;
  close(): Promise<void>;
}

export async function openLine(serverPort: () => number): Promise<Line> {
  const links = new Set<Link>();
  let activity = 0;

  const end = (link: Link) => {
    activity++;
    links.delete(link);
    link.ends.up.destroy();
    link.ends.down.destroy();
  };

  const carry = (link: Link, way: Way, data: Buffer) => {
    activity++;
    const held = link.held[way];
    if (held) {
      held.push(data);
      return;
    }
    const through = data.subarray(0, link.left[way]);
    link.left[way] -= data.length;
    link.ends[way].write(through);
    if (link.left[way] > 0) return;
    // Lets the last bytes leave before the connection is destroyed.
    link.ends[way].end();
    setImmediate(() => end(link));
  };

  const server = createServer((device) => {
    const upstream = connect(serverPort(), '127.0.0.1');
    const link: Link = {
      ends: { up: upstream, down: device },
      held: { up: null, down: null },
      left: { up: Number.POSITIVE_INFINITY, down: Number.POSITIVE_INFINITY },
    };
    links.add(link);
    device.on('data', (data) => carry(link, 'up', data));
    upstream.on('data', (data) => carry(link, 'down', data));
    for (const socket of [device, upstream]) {
      socket.on('error', () => end(link));
      // On a silent line, neither end learns that the other has closed.
      socket.on('close', () => !link.held.up && !link.held.down && end(link));
    }
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));

  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    get activity() {
      return activity;
    },
    get holdsBack() {
      return [...links].some(({ held }) => held.up !== null);
    },
    cut() {
      for (const link of links) end(link);
    },
    cutAfter(way, bytes) {
      for (const { left } of links) left[way] = bytes;
    },
    still(...ways) {
      for (const { held } of links) for (const way of ways) held[way] ??= [];
    },
    release() {
      for (const link of links) {
        for (const way of ['up', 'down'] as const) {
          const held = link.held[way];
          link.held[way] = null;
          link.left[way] = Number.POSITIVE_INFINITY;
          for (const data of held ?? []) if (!link.ends[way].destroyed) carry(link, way, data);
        }
        if (link.ends.up.destroyed || link.ends.down.destroyed) setImmediate(() => end(link));
      }
    },
    close: () =>
      new Promise((done) => {
        for (const link of links) end(link);
        server.close(() => done());
      }),
  };
}
