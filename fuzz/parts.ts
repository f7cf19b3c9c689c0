import { frameDoor } from './frames';
import { type FuzzOptions, runFuzz } from './fuzz';
import { storeDoors } from './stores';
import { textDoors } from './texts';

/** Whatever is read from outside stands here as a door. */
export const fuzzAll = async (options: FuzzOptions) =>
  runFuzz([...textDoors, ...storeDoors, await frameDoor()], options);
