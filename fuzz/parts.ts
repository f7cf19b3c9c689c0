import { frameDoor } from './frames';
import { type FuzzOptions, runFuzz } from './fuzz';
import { storeDoors } from './stores';
import { textDoors } from './texts';

/** New code that reads data from outside gets a door here. */
export const fuzzAll = async (options: FuzzOptions) =>
  runFuzz([...textDoors, ...storeDoors, await frameDoor()], options);
