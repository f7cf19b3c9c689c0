import encode from 'qr';
import { buildLinkQrPayload } from '../src/e2e/devices/linkQr';
import type { Concern } from './concern';
import { BACK_TO_PRACTICE, escapeHtml, practicePage } from './http/pages';
import { withFields } from './http/routes';
import { newToken } from './ids';
import { type Account, handleOf, passwordMatches } from './people/accounts';
import { PRACTICE_PASSWORD } from './seed';

const accountRow = (account: Account): string => `<tr>
  <td>${escapeHtml(handleOf(account))}<br>${escapeHtml(account.email)}<br>
    ${passwordMatches(account, PRACTICE_PASSWORD) ? PRACTICE_PASSWORD : 'a password of their own'}</td>
  <td>${account.verified ? account.status : 'not verified yet'}</td>
  <td><form method="post" action="/practice/link"><button name="account" value="${account.id}">Sign-in code</button></form></td>
</tr>`;

/** The page /practice for trying the app: the accounts, their mails, and sign-in codes for a second device. */
export const practice: Concern = {
  routes: {
    'GET /practice'(_request, { world, mailbox, concerns }) {
      const mails = mailbox.mails.map(
        ({ to, purpose, path }) => `<li>${escapeHtml(to)}: <a href="${escapeHtml(path)}">${purpose}</a></li>`,
      );
      return practicePage(
        'Practice server',
        `<p><a href="/">Open the app</a></p>
<h2>Accounts</h2>
<table><tr><th>Name, mail, password</th><th>Now</th><th></th></tr>
${[...world.accounts.values()].map(accountRow).join('\n')}</table>
<p>Invite codes for signing up: <code>${[...world.inviteCodes].map(escapeHtml).join(', ')}</code></p>
<h2>Mails</h2>
${mails.length ? `<ul>${mails.join('\n')}</ul>` : '<p>None yet.</p>'}
${concerns.map(({ practiceForm = '' }) => practiceForm).join('')}`,
      );
    },
    'POST /practice/link': withFields(({ account = '' }, { world }, { headers }) => {
      const known = world.accounts.get(account);
      if (!known) return practicePage('There is no such account', BACK_TO_PRACTICE, 404);
      const code = newToken();
      world.linkCodes.set(code, known.id);
      const payload = buildLinkQrPayload({ url: `ws://${headers.host}`, code });
      return practicePage(
        `Sign in as ${escapeHtml(known.displayName)}`,
        `<p>Scan this on the device that should sign in. It works once.</p>
<div style="background: white">${encode(payload, 'svg', { ecc: 'medium', border: 4 })}</div>
<p><code>${escapeHtml(payload)}</code></p>${BACK_TO_PRACTICE}`,
      );
    }),
  },
};
