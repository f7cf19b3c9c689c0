import { vi } from 'vitest';
import { openSession } from '../../../practice-server/people/sessions';
import type { Practice } from '../../../practice-server/practiceDevice';
import type { Gateway } from '../gatewaySyncs';
import type { Synchronisers } from '../subsystem';
import { type Device, type Kept, startDevice } from './device';

/** The phones of one test, on sockets to its practice server. */
export function createDevices({ server, world, userId }: Practice) {
  const running: Device[] = [];
  return {
    /** What a phone keeps once `name` has signed in on it. */
    signIn: (name: string): Kept => ({ token: openSession(world, userId(name)).token, outbox: [] }),
    start<More extends Synchronisers = Record<never, never>>(kept: Kept, more?: (gateway: Gateway) => More) {
      const device = startDevice(server.url, kept, more);
      running.push(device);
      return device;
    },
    /** Lets the phones handle what arrives until `fact` gives something truthy, and returns that. */
    until: <T>(fact: () => T) =>
      vi.waitFor(
        async () => {
          await Promise.all(running.map(({ clock }) => clock.advance(0)));
          const held = fact();
          if (!held) throw new Error(`Still not so: ${fact}`);
          return held;
        },
        { interval: 2 },
      ),
    end() {
      for (const device of running) device.end();
    },
  };
}

export type Devices = ReturnType<typeof createDevices>;
