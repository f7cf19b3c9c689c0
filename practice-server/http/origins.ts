// Checks where requests come from: everybody knows the accounts' passwords, so not all pages and machines may ask.
import type { IncomingHttpHeaders } from 'node:http';
import { isLoopbackHost } from '../../src/vocabulary/server';

const hostnameOf = (address: string): string => (URL.canParse(address) ? new URL(address).hostname : '');

/**
 * The other origin whose pages may read an answer: during development the app comes from another port. Any other page
 * could sign in behind the person's back.
 */
export function readerOf({ origin = '', host }: IncomingHttpHeaders): string | undefined {
  const from = hostnameOf(origin);
  return isLoopbackHost(from) || (from && from === hostnameOf(`http://${host}`)) ? origin : undefined;
}

const FORWARDED = /^(forwarded$|x-forwarded-)/;

/** Whether a request comes from this machine. One that a proxy passes on seems to, but carries the proxy's headers. */
export const isFromHere = (address = '', headers: IncomingHttpHeaders): boolean =>
  isLoopbackHost(address.replace('::ffff:', '')) &&
  isLoopbackHost(hostnameOf(`http://${headers.host}`)) &&
  !Object.keys(headers).some((name) => FORWARDED.test(name));
