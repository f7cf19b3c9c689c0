// Errors in the app's own code that don't end it. A handler that fails on a frame must not keep the next one from its
// turn, but without a log nobody could find the cause.
import { log } from './log';

let hear: (fault: string) => void = () => {};

/** For tests, which fail if the app logs a fault. */
export function hearFaults(listener: (fault: string) => void): void {
  hear = listener;
}

const PLACE = /^\s*at |^[^@\s]*@\S+:\d+:\d+$/;

/** The error's type and places, never its message: that may quote people, and a stack begins with it. */
function causeOf(error: unknown): string {
  if (!(error instanceof Error)) return typeof error;
  const { name, message, stack = '' } = error;
  const places = stack.includes(message) ? stack.slice(stack.indexOf(message) + message.length) : '';
  return [name, ...places.split('\n').filter((line) => PLACE.test(line))].join('\n');
}

export function logFault(where: string, error: unknown): void {
  const fault = `${where}: ${causeOf(error)}`;
  log.error(fault);
  hear(fault);
}

/** Runs the work. An error is only logged, as `fault`, so that whatever comes next has its turn. */
export function attempt(fault: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    logFault(fault, error);
  }
}
