/** The honest answer to a call that this device can't serve. */
export class NotAvailable extends Error {
  override name = 'NotAvailable';

  constructor(what: string) {
    super(`${what} is not available here`);
  }
}

export const notAvailable = (what: string) => async (): Promise<never> => {
  throw new NotAvailable(what);
};
