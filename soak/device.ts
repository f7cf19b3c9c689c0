import { createDisk, type Disk, startTestPhone, type TestPhone } from '../src/phone/doubles/phone';
import type { FakeClock } from '../src/platform/doubles/clock';
import { openNodeSocket } from '../src/platform/doubles/nodeSocket';
import type { Line } from './line';

/** The whole app on one device. It can end at any moment, and starts again with what it has stored. */
export interface Device {
  readonly name: string;
  readonly userId: string;
  readonly line: Line;
  /** The running app; a restart replaces it. */
  readonly app: TestPhone;
  readonly isOnline: boolean;
  restart(): Promise<void>;
  stop(): void;
}

interface DeviceOptions extends Pick<Device, 'name' | 'userId' | 'line'> {
  readonly token: string;
  readonly clock: FakeClock;
}

const NEVER = new Promise<never>(() => {});

/** Gives one run of the app access to the disk. Once that run has ended, its calls do nothing and never settle. */
function diskOfOneLife(disk: Disk): { readonly disk: Disk; end(): void } {
  let ended = false;
  const guard = <T extends object>(part: T): T =>
    new Proxy(part, {
      get(target, name) {
        const member = Reflect.get(target, name);
        if (typeof member !== 'function') return member;
        return (...given: readonly unknown[]) => (ended ? NEVER : member.apply(target, given));
      },
    });
  return {
    disk: {
      secureStore: guard(disk.secureStore),
      documents: guard(disk.documents),
      media: guard(disk.media),
    },
    end() {
      ended = true;
    },
  };
}

export async function startDevice({ token, clock, ...device }: DeviceOptions): Promise<Device> {
  const disk = createDisk(token, device.line.url);
  const live = async () => {
    const { disk: own, end } = diskOfOneLife(disk);
    const app = await startTestPhone({ disk: own, clock, hosts: { openSocket: openNodeSocket } });
    return { app, end };
  };
  let life = await live();
  const stop = () => {
    life.end();
    life.app.stop();
  };
  return {
    ...device,
    get app() {
      return life.app;
    },
    get isOnline() {
      return life.app.phone.gateway.authed;
    },
    async restart() {
      stop();
      life = await live();
    },
    stop,
  };
}
