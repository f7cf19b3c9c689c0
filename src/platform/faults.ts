// What goes wrong in the app's own code without ending it: a handler that fails on a frame must not keep the next
// from its turn, but nobody could mend it if its cause were lost.
import { log } from './log';

let hear: (fault: string) => void = () => {};

/** For tests, which are to fail by it. */
export function hearFaults(listener: (fault: string) => void): void {
  hear = listener;
}

const PLACE = /^\s*at |^[^@\s]*@\S+:\d+:\d+$/;

/** Its kind and where it came about, never its words: they may quote people, and a stack begins with them. */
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
