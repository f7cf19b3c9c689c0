import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { worked } from './worked';

export interface Figure {
  readonly name: string;
  readonly ratio?: number;
  /** The run fails above this ratio; absent for figures that are only reported. */
  readonly limit?: number;
  /** The measured values behind the ratio. */
  readonly measured: string;
}

export type Bench = () => Figure[] | Promise<Figure[]>;

/** Prepares a round, which isn't measured, and gives the function that is. */
export type Round = () => () => void;

setFlagsFromString('--expose-gc');
export const collectGarbage: () => void = runInNewContext('gc');

function timeOf(work: () => void, clock: () => number): number {
  const start = clock();
  work();
  return clock() - start;
}

/**
 * The time that each takes, in ms. They run in turns, and the quickest round of each counts: whatever else the machine
 * does can only make a round slower.
 */
export function quickest<Name extends string>(
  rounds: number,
  works: Readonly<Record<Name, Round>>,
  clock: () => number = () => performance.now(),
): Record<Name, number> {
  const names = Object.keys(works) as Name[];
  const best = Object.fromEntries(names.map((name) => [name, Number.POSITIVE_INFINITY]));
  for (let round = 0; round < rounds; round++) {
    for (const name of names) best[name] = Math.min(best[name]!, timeOf(works[name](), clock));
  }
  return best as Record<Name, number>;
}

/** The longest time for which `work` blocked the event loop, in ms. */
export async function longestBlock(work: () => Promise<void>): Promise<number> {
  let [last, longest, running] = [worked(), 0, true];
  const look = () => {
    const now = worked();
    longest = Math.max(longest, now - last);
    last = now;
    if (running) setImmediate(look);
  };
  setImmediate(look);
  await work();
  running = false;
  await new Promise((resolve) => setImmediate(resolve));
  return longest;
}
