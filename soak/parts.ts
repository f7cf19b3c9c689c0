import { answers } from './answers';
import { runSoak, type SoakOptions } from './soak';
import { texts } from './texts';
import { workingTime } from './workingTime';

/** One line for each subsystem that takes part. */
export const soakAll = (options: SoakOptions) => runSoak([texts(), workingTime(), answers()], options);
