import { MAX_PASSWORD_LEN, MIN_PASSWORD_LEN } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { plainPage } from '../http/pages';
import { type Answer, json, type Routes, withFields } from '../http/routes';
import type { Hub } from '../hub';
import {
  type Account,
  addAccount,
  findByEmail,
  hashPassword,
  passwordMatches,
  readDisplayName,
  selfOf,
} from './accounts';
import { findSession, openSession, revoke, sessionsOf } from './sessions';

function opened(account: Account, hub: Hub): Answer {
  const { id, token } = openSession(hub.world, account.id);
  // When the client never got the answer, nobody knows the token, and no device could end the session.
  return { ...json({ token, self: selfOf(account) }), untaken: () => revoke(id, hub) };
}

const sentence = (said: string, status = 200): Answer =>
  plainPage(`<p>${said}</p><p><a href="/">Open Rozerivu</a></p>`, status);

/** Signing up, in and out over HTTP, and the links that the mails carry. */
const routes: Routes = {
  'POST /auth/login': withFields(({ email = '', password = '' }, hub) => {
    const { world } = hub;
    if (!email || !password) return json({ error: 'invalid' }, 400);
    const account = findByEmail(world, email);
    if (!account || !passwordMatches(account, password)) {
      return json({ error: 'invalid-credentials' }, 401);
    }
    if (!account.verified) return json({ error: 'email-unverified' }, 403);
    return opened(account, hub);
  }),
  'POST /auth/logout': withFields(({ token = '' }, hub) => {
    const session = findSession(hub.world, token);
    if (session) revoke(session.id, hub);
    return json({});
  }),
  'POST /auth/signup': withFields(
    ({ displayName = '', email = '', password = '', inviteCode = '' }, { world, mailbox }) => {
      const name = readDisplayName(displayName);
      const refuse = (error: string) => json({ error }, 400);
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
      return json({});
    },
  ),
  'POST /auth/request-verify': withFields(({ email = '' }, { world, mailbox }) => {
    const account = findByEmail(world, email);
    if (account && !account.verified) mailbox.sendVerify(account);
    return json({});
  }),
  'POST /auth/request-reset': withFields(({ email = '' }, { world, mailbox }) => {
    const account = findByEmail(world, email);
    if (account) mailbox.sendReset(account);
    return json({});
  }),
  'POST /auth/link/redeem': withFields(({ code = '' }, hub) => {
    const { world } = hub;
    const account = world.accounts.get(world.linkCodes.get(code) ?? '');
    if (!account) return json({ error: 'invalid-code' }, 400);
    world.linkCodes.delete(code);
    return opened(account, hub);
  }),
  'GET /auth/verify': withFields(({ key = '' }, { mailbox }) => {
    const account = mailbox.redeem('verify', key);
    if (!account) return sentence('This link has been used or is too old.', 400);
    account.verified = true;
    return sentence('Your account is verified. You can sign in now.');
  }),
  'GET /auth/reset': withFields(({ key = '' }) =>
    plainPage(`<form method="post" action="/auth/reset"><input type="hidden" name="key" value="${key.replace(/[^\w-]/g, '')}">
<label>New password <input name="password" type="password" minlength="${MIN_PASSWORD_LEN}" autocomplete="new-password"></label>
<button>Save</button></form>`),
  ),
  'POST /auth/reset': withFields(({ key = '', password = '' }, hub) => {
    if (password.length < MIN_PASSWORD_LEN || password.length > MAX_PASSWORD_LEN) {
      return sentence(`Use ${MIN_PASSWORD_LEN} to ${MAX_PASSWORD_LEN} characters.`, 400);
    }
    const account = hub.mailbox.redeem('reset', key);
    if (!account) return sentence('This link has been used or is too old.', 400);
    account.password = hashPassword(password);
    for (const { id } of sessionsOf(account.id, hub)) revoke(id, hub);
    return sentence('Your password is changed. You can sign in with it now.');
  }),
};

export const signIn: Concern = { routes };
