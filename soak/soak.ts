// People use the app on several devices while lines, the server and the app itself fail at random. When all is calm
// again, whatever a subsystem promises has to be true. A subsystem joins in as a `SoakPart`: texts.ts is one.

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

/** What a person does, or what goes wrong. Said in a few words, or not at all when it was not to be done now. */
type Step = (device: Device, soak: Soak) => string | undefined | Promise<string | undefined>;
type Deed = Step;
export type Fault = Step;

/** One subsystem's share in the soak. */
export interface SoakPart {
  /** Makes what it needs in the world, before any device starts. */
  prepare?(world: World, people: Readonly<Record<string, string>>): void;
  readonly deeds: readonly Deed[];
  /** What can go wrong for it alone. */
  readonly faults?: readonly Fault[];
  /** After the last fault: does what a patient person would do now. True when nothing is left to do. */
  settle?(soak: Soak): boolean;
  /** What is not as it has to be, once all is calm. */
  check(soak: Soak): readonly string[] | Promise<readonly string[]>;
}

export interface Soak {
  readonly roll: Roll;
  readonly server: PracticeServer;
  readonly devices: readonly Device[];
  restartServer(): Promise<void>;
  /** Lets time pass for everybody, and everything arrive that is on its way. */
  pass(ms: number): Promise<void>;
  /** False when it never came true. */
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

/** Who takes part, and on which devices. */
const PEOPLE = { ada: ['phone', 'tablet'], ben: ['phone'], cleo: ['phone'] } as const;
/** More than the longest of the app's own time limits, one after the other. */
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

  /** Nothing has moved on any line for a moment. */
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
      // Mostly a moment, now and then long enough for every time limit.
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
