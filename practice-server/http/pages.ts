import { type Answer, html } from './routes';

export const escapeHtml = (value: string): string =>
  value.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** A page that a link in a mail leads to. */
export const plainPage = (content: string, status = 200): Answer =>
  html(
    `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Rozerivu</title>
<body style="font: 18px/1.5 system-ui, sans-serif; max-width: 32rem; margin: 3rem auto; padding: 0 1rem">
${content}</html>`,
    status,
  );

/** A page for whoever tries the app: /practice, and what its forms lead to. */
export const practicePage = (title: string, content: string, status = 200): Answer =>
  html(
    `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 52rem; margin: 2rem auto; padding: 0 1rem; }
  table { border-collapse: collapse; width: 100%; }
  td, th { text-align: left; padding: .4rem .8rem .4rem 0; border-bottom: 1px solid #ccc; }
  td:first-child { overflow-wrap: anywhere; }
  td button { white-space: nowrap; }
  input, button { font: inherit; }
  label { display: block; margin: .5rem 0; }
  svg { width: min(20rem, 100%); }
  code { overflow-wrap: anywhere; }
</style>
<h1>${title}</h1>
${content}
</html>`,
    status,
  );

export const BACK_TO_PRACTICE = '<p><a href="/practice">Back</a></p>';
