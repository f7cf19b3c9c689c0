import { newToken } from '../ids';
import type { Account } from './accounts';

type Purpose = 'verify' | 'reset';

export interface Mail {
  readonly to: string;
  readonly purpose: Purpose;
  readonly path: string;
}

/** Mails that a real server would send; here they are kept to be looked at. */
export class Mailbox {
  readonly mails: Mail[] = [];
  private readonly keys = new Map<string, { purpose: Purpose; account: Account }>();

  constructor(private readonly onMail: (mail: Mail) => void = () => {}) {}

  sendVerify(account: Account): void {
    this.send('verify', account);
  }

  sendReset(account: Account): void {
    this.send('reset', account);
  }

  /** The account whose mail held this key; a key works once. */
  redeem(purpose: Purpose, key: string): Account | undefined {
    const held = this.keys.get(key);
    if (held?.purpose !== purpose) return undefined;
    this.keys.delete(key);
    return held.account;
  }

  private send(purpose: Purpose, account: Account): void {
    const key = newToken();
    this.keys.set(key, { purpose, account });
    const mail = { to: account.email, purpose, path: `/auth/${purpose}?key=${key}` };
    this.mails.push(mail);
    this.onMail(mail);
  }
}
