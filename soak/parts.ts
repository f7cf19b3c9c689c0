import { answers } from './answers';
import { runSoak, type SoakOptions } from './soak';
import { texts } from './texts';
import { workingTime } from './workingTime';

/** Each subsystem that takes part has its `SoakPart` in this list. */
export const soakAll = (options: SoakOptions) => runSoak([texts(), workingTime(), answers()], options);
