import { hearFaults } from '../faults';

const heard: string[] = [];
hearFaults((fault) => heard.push(fault));

/** The faults since the last call, the first line of each. A test fails if it leaves any that it hasn't taken. */
export const takeFaults = (): string[] => heard.splice(0).map((fault) => fault.split('\n')[0]!);
