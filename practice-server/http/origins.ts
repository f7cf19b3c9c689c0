// Where requests come from. Everybody knows how to sign in here, so that not everybody may ask for everything.
import type { IncomingHttpHeaders } from 'node:http';
import { isLoopbackHost } from '../../src/vocabulary/server';

const hostnameOf = (address: string): string => (URL.canParse(address) ? new URL(address).hostname : '');

/**
 * Which page of another origin may read an answer: the app comes from another port while it is worked on. Any other page
 * could sign in behind the person's back.
 */
export function readerOf({ origin = '', host }: IncomingHttpHeaders): string | undefined {
  const from = hostnameOf(origin);
  return isLoopbackHost(from) || (from && from === hostnameOf(`http://${host}`)) ? origin : undefined;
}

const FORWARDED = /^(forwarded$|x-forwarded-)/;

/** Whether somebody at this machine asks. What a proxy passes on comes from here too, but is marked. */
export const isFromHere = (address = '', headers: IncomingHttpHeaders): boolean =>
  isLoopbackHost(address.replace('::ffff:', '')) &&
  isLoopbackHost(hostnameOf(`http://${headers.host}`)) &&
  !Object.keys(headers).some((name) => FORWARDED.test(name));
