import { MAX_PASSWORD_LEN, MIN_PASSWORD_LEN } from '../src/vocabulary/limits';
import { plainPage, type Route } from './http';
import type { Hub } from './hub';
import type { Mailbox } from './mailbox';
import { revoke, sessionsOf } from './sessions';
import {
  addAccount,
  findByEmail,
  findSession,
  hashPassword,
  openSession,
  passwordMatches,
  readDisplayName,
  selfOf,
} from './world';

/** Signing up, in and out over HTTP, and the links that the mails carry. */
export function accountRoutes(hub: Hub, mailbox: Mailbox): Record<string, Route> {
  const { world } = hub;

  const signIn = (accountId: string) => {
    const account = world.accounts.get(accountId)!;
    return { status: 200, body: { token: openSession(world, accountId).token, self: selfOf(account) } };
  };

  return {
    'POST /auth/login'({ email = '', password = '' }) {
      if (!email || !password) return { status: 400, body: { error: 'invalid' } };
      const account = findByEmail(world, email);
      if (!account || !passwordMatches(account, password)) {
        return { status: 401, body: { error: 'invalid-credentials' } };
      }
      if (!account.verified) return { status: 403, body: { error: 'email-unverified' } };
      return signIn(account.id);
    },
    'POST /auth/logout'({ token = '' }) {
      const session = findSession(world, token);
      if (session) revoke(session.id, hub);
      return { status: 200, body: {} };
    },
    'POST /auth/signup'({ displayName = '', email = '', password = '', inviteCode = '' }) {
      const name = readDisplayName(displayName);
      const refuse = (error: string) => ({ status: 400, body: { error } });
      if (!displayName || !email || !password) return refuse('invalid');
      if (!name) return refuse('bad-name');
      if (!/^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(email.trim())) return refuse('bad-email');
      if (password.length < MIN_PASSWORD_LEN || password.length > MAX_PASSWORD_LEN)
        return refuse('bad-password');
      if (!inviteCode) return refuse('invite-required');
      if (!world.inviteCodes.has(inviteCode)) return refuse('invite-invalid');
      if (findByEmail(world, email)) return refuse('email-taken');
      const account = addAccount(world, { email, password, displayName: name });
      mailbox.sendVerify(account);
      return { status: 200, body: {} };
    },
    'POST /auth/request-verify'({ email = '' }) {
      const account = findByEmail(world, email);
      if (account && !account.verified) mailbox.sendVerify(account);
      return { status: 200, body: {} };
    },
    'POST /auth/request-reset'({ email = '' }) {
      const account = findByEmail(world, email);
      if (account) mailbox.sendReset(account);
      return { status: 200, body: {} };
    },
    'POST /auth/link/redeem'({ code = '' }) {
      const accountId = world.linkCodes.get(code);
      if (!accountId || !world.accounts.has(accountId))
        return { status: 400, body: { error: 'invalid-code' } };
      world.linkCodes.delete(code);
      return signIn(accountId);
    },
    'GET /auth/verify'({ key = '' }) {
      const account = mailbox.redeem('verify', key);
      if (!account) return { status: 400, page: 'This link has been used or is too old.' };
      account.verified = true;
      return { status: 200, page: 'Your account is verified. You can sign in now.' };
    },
    'GET /auth/reset': ({ key = '' }) => ({
      status: 200,
      html: plainPage(`<form method="post" action="/auth/reset"><input type="hidden" name="key" value="${key.replace(/[^\w-]/g, '')}">
<label>New password <input name="password" type="password" minlength="${MIN_PASSWORD_LEN}" autocomplete="new-password"></label>
<button>Save</button></form>`),
    }),
    'POST /auth/reset'({ key = '', password = '' }) {
      if (password.length < MIN_PASSWORD_LEN || password.length > MAX_PASSWORD_LEN) {
        return { status: 400, page: `Use ${MIN_PASSWORD_LEN} to ${MAX_PASSWORD_LEN} characters.` };
      }
      const account = mailbox.redeem('reset', key);
      if (!account) return { status: 400, page: 'This link has been used or is too old.' };
      account.password = hashPassword(password);
      for (const { id } of sessionsOf(account.id, hub)) revoke(id, hub);
      return { status: 200, page: 'Your password is changed. You can sign in with it now.' };
    },
  };
}
