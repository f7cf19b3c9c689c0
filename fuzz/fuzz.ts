// Feeds spoiled data to everything that reads input from outside: nothing may throw, take long or open a connection.
import { worked } from '../bench/worked';
import { pick, seededDice } from '../src/platform/doubles/dice';
import { parseMessageBody } from '../src/ui/thread/body/messageBody';
import { spoil } from './spoil';

type Timed = <T>(work: () => T) => T;

/** One way by which data comes in from outside, with the code that reads it. */
export interface Door {
  readonly name: string;
  /** Valid inputs to be spoiled: texts or JSON values. */
  readonly samples: readonly unknown[];
  /**
   * Reads one input and returns what is wrong with the result. `timed` measures each step for which a person would
   * wait.
   */
  enter(thing: unknown, timed: Timed): string | undefined;
  /** Called at the end; returns faults that showed only later. */
  leave?(): readonly string[] | Promise<readonly string[]>;
}

export interface FuzzOptions {
  readonly seed: number;
  readonly rounds: number;
}

const MAX_MS = 50;
/**
 * An input over `MAX_MS` is too slow if it takes so many times as long as a long valid message. On a busy machine both
 * are slow.
 */
const MAX_RATIO = 3;
const TRIES = 4;

function timeOf(work: () => unknown, enough = 0): number {
  let least = Number.POSITIVE_INFINITY;
  for (let tries = 0; tries < TRIES && least > enough; tries++) {
    const start = worked();
    work();
    least = Math.min(least, worked() - start);
  }
  return least;
}

const SOUND = `*Sound* https://example.org ${'and nothing but words '.repeat(2200)}`;
const isSlow = (ms: number) => ms > MAX_MS && ms > MAX_RATIO * timeOf(() => parseMessageBody(SOUND));

const SHOWN = 300;
const shown = (thing: unknown) => {
  const text = JSON.stringify(thing) ?? 'undefined';
  return text.length > SHOWN ? `${text.slice(0, SHOWN)}… (${text.length})` : text;
};

/** Returns the faults, each with the input that caused it. */
export async function runFuzz(doors: readonly Door[], { seed, rounds }: FuzzOptions): Promise<string[]> {
  const roll = seededDice(seed);
  const complaints: string[] = [];
  for (let round = 0; round < rounds; round++) {
    const door = doors[round % doors.length]!;
    const thing = spoil(pick(roll, door.samples), roll);
    const complain = (what: string) => complaints.push(`${door.name}: ${what}: ${shown(thing)}`);
    try {
      const wrong = door.enter(thing, (work) => {
        let result!: ReturnType<typeof work>;
        const ms = timeOf(() => {
          result = work();
        }, MAX_MS);
        if (isSlow(ms)) complain(`took ${ms.toFixed(0)} ms`);
        return result;
      });
      if (wrong !== undefined) complain(wrong);
    } catch (error) {
      complain(String(error));
    }
    // Lets pending promises settle.
    if (round % 100 === 0) await new Promise((done) => setImmediate(done));
  }
  for (const door of doors) {
    complaints.push(...((await door.leave?.()) ?? []).map((what) => `${door.name}: ${what}`));
  }
  return complaints;
}
