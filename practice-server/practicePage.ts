import { renderSVG } from 'uqr';
import { buildLinkQrPayload } from '../src/e2e/devices/linkQr';
import { writeAsAi } from './aiWriting';
import type { Route } from './http';
import type { Hub } from './hub';
import type { Mailbox } from './mailbox';
import { PRACTICE_PASSWORD } from './seed';
import { type Account, handleOf, newToken, passwordMatches } from './world';

const escapeHtml = (value: string): string => value.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

const page = (title: string, content: string): string => `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 52rem; margin: 2rem auto; padding: 0 1rem; }
  table { border-collapse: collapse; width: 100%; }
  td, th { text-align: left; padding: .4rem .8rem .4rem 0; border-bottom: 1px solid #ccc; }
  input, button { font: inherit; }
  label { display: block; margin: .5rem 0; }
  svg { width: min(20rem, 100%); }
  code { overflow-wrap: anywhere; }
</style>
<h1>${title}</h1>
${content}
</html>`;

const back = '<p><a href="/practice">Back</a></p>';

const accountRow = (account: Account): string => `<tr>
  <td>${escapeHtml(handleOf(account))}</td>
  <td>${escapeHtml(account.email)}</td>
  <td>${passwordMatches(account, PRACTICE_PASSWORD) ? PRACTICE_PASSWORD : 'their own'}</td>
  <td>${account.verified ? account.status : 'not verified yet'}</td>
  <td><form method="post" action="/practice/link"><button name="account" value="${account.id}">Sign-in code</button></form></td>
</tr>`;

/** What a person needs who tries the app: the accounts, their mails, and ways in from a second device. */
export function practicePage(hub: Hub, mailbox: Mailbox): Record<string, Route> {
  const { world } = hub;
  return {
    'GET /practice'() {
      const mails = mailbox.mails.map(
        ({ to, purpose, path }) => `<li>${escapeHtml(to)}: <a href="${escapeHtml(path)}">${purpose}</a></li>`,
      );
      const html = `<p><a href="/">Open the app</a></p>
<h2>Accounts</h2>
<table><tr><th>Name</th><th>Mail</th><th>Password</th><th>Now</th><th></th></tr>
${[...world.accounts.values()].map(accountRow).join('\n')}</table>
<p>Invite codes for signing up: <code>${[...world.inviteCodes].map(escapeHtml).join(', ')}</code></p>
<h2>Mails</h2>
${mails.length ? `<ul>${mails.join('\n')}</ul>` : '<p>None yet.</p>'}
<h2>Write as an AI tool</h2>
<p>Make a token in the app under “AI access”, and use it here as the tool would.</p>
<form method="post" action="/practice/ai">
  <label>Token <input name="token" required></label>
  <label>To <input name="to" required placeholder="Ben#1234"></label>
  <label>Text <input name="body" required></label>
  <button>Send</button>
</form>`;
      return { status: 200, html: page('Practice server', html) };
    },
    'POST /practice/link'({ account = '' }, host) {
      const known = world.accounts.get(account);
      if (!known) return { status: 404, html: page('There is no such account', back) };
      const code = newToken();
      world.linkCodes.set(code, known.id);
      const payload = buildLinkQrPayload({ url: `ws://${host}`, code });
      const html = `<p>Scan this on the device that should sign in. It works once.</p>
${renderSVG(payload, { ecc: 'M', border: 4 })}
<p><code>${escapeHtml(payload)}</code></p>${back}`;
      return { status: 200, html: page(`Sign in as ${escapeHtml(known.displayName)}`, html) };
    },
    'POST /practice/ai'({ token = '', to = '', body = '' }) {
      const { outcome, message = '' } = writeAsAi(token.trim(), to.trim(), body, hub);
      return {
        status: 200,
        html: page(`The message was ${outcome}`, `<p>${escapeHtml(message)}</p>${back}`),
      };
    },
  };
}
