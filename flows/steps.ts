// Steps that many flows share. They find buttons by the names that people read or hear.
import type { Locator, Page } from 'playwright-core';
import type { Account } from '../practice-server/people/accounts';
import { addResident } from '../practice-server/seed';
import { type Flow, shown } from './flow';

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

/** A button of the open dialog; the button that opened the dialog may have the same name. */
export const answer = (page: Page, name: string) =>
  page
    .getByRole('dialog')
    .filter({ has: page.getByTestId('alert-backdrop') })
    .getByRole('button', { name, exact: true });

/** A tab by its name, with or without a count of unread messages. */
export const tab = (page: Page, name: string) => page.getByRole('tab', { name: new RegExp(`^${name}(,|$)`) });

/** The pictures in messages that have loaded. */
export const pictures = (page: Page) => button(page, 'Image, open full screen');

export const field = (page: Page) => page.getByTestId('composer-input');

export const open = (page: Page, conversation: string) =>
  button(page, new RegExp(`^${conversation}\\b`))
    .first()
    .click();

export const back = (page: Page) => button(page, 'Back').click();

export async function say(page: Page, text: string): Promise<void> {
  await field(page).fill(text);
  await button(page, 'Send').click();
}

/** Holds a message until its actions show, and chooses one. `position` is where to press, if not in the middle. */
export async function act(
  page: Page,
  message: string | Locator,
  action: string,
  position?: { readonly x: number; readonly y: number },
): Promise<void> {
  await (typeof message === 'string' ? shown(page, message) : message).hover(position && { position });
  await page.mouse.down();
  await button(page, action).waitFor();
  await page.mouse.up();
  await button(page, action).click();
}

/** Hides the app as if the person had switched to another one, or shows it again. */
export const setHidden = (page: Page, hidden: boolean) =>
  page.evaluate(
    (visibility) => {
      Object.defineProperty(document, 'visibilityState', { configurable: true, value: visibility });
      document.dispatchEvent(new Event('visibilitychange'));
    },
    hidden ? 'hidden' : 'visible',
  );

/** Opens a page of the company Harbour Works. */
export async function openCompany(page: Page, row: 'My time' | 'Approvals'): Promise<void> {
  await tab(page, 'Home').click();
  await tab(page, 'Harbour Works').click();
  await open(page, row);
}

/** Picks the third such weekday of the next month in the open calendar, and gives its label. */
export async function workday(page: Page, weekday: string): Promise<string> {
  await button(page, 'Next month').click();
  const day = page.getByRole('button', { name: new RegExp(`^${weekday}\\b`) }).nth(2);
  const name = await day.getAttribute('aria-label');
  await day.click();
  return name ?? '';
}

/** Adds an account to the server, without friends or communities. */
export const settle = ({ server }: Flow, displayName: string): Account =>
  addResident(server.world, displayName);

export const accountOf = ({ server }: Flow, displayName: string): Account =>
  [...server.world.accounts.values()].find((account) => account.displayName === displayName)!;
