// People use the app on several devices while connections, the server and the app itself fail at random. After the last
// fault, everything that a subsystem promises has to be true. Subsystems take part as a `SoakPart`, such as texts.ts.

import { openSession } from '../practice-server/people/sessions';
import { addResident } from '../practice-server/seed';
import { type PracticeServer, startPracticeServer } from '../practice-server/server';
import { createWorld, type World } from '../practice-server/world';
import { createFakeClock } from '../src/platform/doubles/clock';
import { pick, type Roll, seededDice } from '../src/platform/doubles/dice';
import { takeFaults } from '../src/platform/doubles/faults';
import { type Device, startDevice } from './device';
import { faults } from './faults';
import { openLine } from './line';

/**
 * Something that a person does or that goes wrong. Returns a few words for the diary, or undefined if it can't happen
 * now.
 */
type Step = (device: Device, soak: Soak) => string | undefined | Promise<string | undefined>;
type Deed = Step;
export type Fault = Step;

/** What one subsystem adds to the soak. */
export interface SoakPart {
  /** Creates what the part needs on the server, before any device starts. `people` has the user ids by name. */
  prepare?(world: World, people: Readonly<Record<string, string>>): void;
  readonly deeds: readonly Deed[];
  /** Faults that hit only this subsystem. */
  readonly faults?: readonly Fault[];
  /**
   * Called repeatedly after the last fault: does what a patient person would do. Returns true when nothing is left to
   * do.
   */
  settle?(soak: Soak): boolean;
  /** Called after all faults are over; returns what is wrong. */
  check(soak: Soak): readonly string[] | Promise<readonly string[]>;
}

export interface Soak {
  readonly roll: Roll;
  readonly server: PracticeServer;
  readonly devices: readonly Device[];
  restartServer(): Promise<void>;
  /** Moves everybody's clock forward and waits until all data on its way has arrived. */
  pass(ms: number): Promise<void>;
  /** Lets time pass until `fact` is true. Returns false if it doesn't become true. */
  until(fact: () => boolean): Promise<boolean>;
}

export interface SoakOptions {
  readonly seed: number;
  readonly faults: number;
}

export interface SoakReport {
  readonly seed: number;
  readonly faults: number;
  readonly deeds: number;
  /** Empty when all is well. */
  readonly complaints: readonly string[];
  /** What happened, oldest first. */
  readonly diary: readonly string[];
}

/** The devices of each person. */
const PEOPLE = { ada: ['phone', 'tablet'], ben: ['phone'], cleo: ['phone'] } as const;
/** More seconds than all of the app's timeouts take, one after another. */
const PATIENCE_STEPS = 400;
const STEP_MS = 1000;

export async function runSoak(parts: readonly SoakPart[], options: SoakOptions): Promise<SoakReport> {
  const roll = seededDice(options.seed);
  const clock = createFakeClock(Date.UTC(2026, 0, 5));
  const world = createWorld(clock.now);
  const people = Object.fromEntries(Object.keys(PEOPLE).map((name) => [name, addResident(world, name).id]));
  for (const part of parts) part.prepare?.(world, people);
  let server = await startPracticeServer({ world });

  const devices: Device[] = [];
  for (const [name, kinds] of Object.entries(PEOPLE)) {
    for (const kind of kinds) {
      const userId = people[name]!;
      const line = await openLine(() => server.port);
      const { token } = openSession(world, userId);
      devices.push(await startDevice({ name: `${name}'s ${kind}`, userId, token, line, clock }));
    }
  }

  /** Waits until nothing has moved on any line for a moment. */
  const quiet = async () => {
    const moved = () => devices.reduce((sum, { line }) => sum + line.activity, 0);
    for (let before = -1, still = 0; still < 2; ) {
      await new Promise((done) => setTimeout(done, 1));
      const now = moved();
      still = now === before ? still + 1 : 0;
      before = now;
    }
  };

  const soak: Soak = {
    roll,
    devices,
    get server() {
      return server;
    },
    async restartServer() {
      await server.close();
      server = await startPracticeServer({ world });
    },
    async pass(ms) {
      await clock.advance(ms);
      await quiet();
    },
    async until(fact) {
      for (let step = 0; step < PATIENCE_STEPS; step++) {
        if (fact()) return true;
        await soak.pass(STEP_MS);
      }
      return fact();
    },
  };

  const diary: string[] = [];
  const count = { deeds: 0, faults: 0 };
  const deeds = parts.flatMap((part) => part.deeds);
  const allFaults = [...faults, ...parts.flatMap((part) => part.faults ?? [])];
  const step = async (kind: keyof typeof count, among: readonly Step[]) => {
    const device = pick(roll, devices);
    const said = await pick(roll, among)(device, soak);
    if (!said) return;
    count[kind]++;
    diary.push(`${kind === 'faults' ? '! ' : ''}${device.name}: ${said}`);
  };

  const complaints: string[] = [];
  takeFaults();
  try {
    await soak.until(() => devices.every(({ isOnline }) => isOnline));
    while (count.faults < options.faults) {
      for (let left = 1 + roll(4); left > 0; left--) await step('deeds', deeds);
      await step('faults', allFaults);
      // Usually a short pause, now and then one that outlasts timeouts.
      await soak.pass(roll(10) === 0 ? roll(60_000) : roll(2000));
    }
    diary.push('Calm.');
    for (const { line } of devices) line.release();
    if (!(await soak.until(() => devices.every(({ isOnline }) => isOnline)))) {
      const lost = devices.filter(({ isOnline }) => !isOnline).map(({ name }) => name);
      complaints.push(`These never came back: ${lost.join(', ')}`);
    }
    for (const part of parts) {
      if (part.settle && !(await soak.until(() => part.settle!(soak)))) complaints.push('It never settled.');
      complaints.push(...(await part.check(soak)));
    }
    complaints.push(...takeFaults());
  } finally {
    for (const device of devices) device.stop();
    await Promise.all(devices.map(({ line }) => line.close()));
    await server.close();
  }
  return { seed: options.seed, ...count, complaints, diary };
}
