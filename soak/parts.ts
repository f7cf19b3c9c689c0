import { runSoak, type SoakOptions } from './soak';
import { texts } from './texts';

/** One line for each subsystem that takes part. */
export const soakAll = (options: SoakOptions) => runSoak([texts()], options);
