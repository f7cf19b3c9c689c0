/** Hosts that the page's policy lets it call over plain http or ws, besides the one that it came from. */
const THIS_MACHINE = ['localhost', '127.0.0.1'];

interface Address {
  /** With its colon: "ws:". */
  readonly protocol: string;
  readonly hostname: string;
  /** With the port. */
  readonly host: string;
}

/** Whether the browser lets this page call there at all, whatever the network says. */
export const isConnectionAllowed = (
  { protocol, hostname, host }: Address,
  page: Pick<Address, 'protocol' | 'host'> = location,
): boolean =>
  protocol !== 'ws:' || THIS_MACHINE.includes(hostname) || (page.protocol === 'http:' && page.host === host);
