// What people do again and again, by the names that they see or hear.
import type { Locator, Page } from 'playwright-core';
import type { Account } from '../practice-server/people/accounts';
import { addResident } from '../practice-server/seed';
import { type Flow, shown } from './flow';

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

/** A button of the question that is being asked, which may be called like the one that led to it. */
export const answer = (page: Page, name: string) =>
  page
    .getByRole('dialog')
    .filter({ has: page.getByTestId('alert-backdrop') })
    .getByRole('button', { name, exact: true });

/** A tab by its name, however many things wait there. */
export const tab = (page: Page, name: string) => page.getByRole('tab', { name: new RegExp(`^${name}(,|$)`) });

/** Those of messages that are there to be seen. */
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

/** Holds a message, in its middle or where told, until it shows what can be done with it, and does one of these. */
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

/** Opens a page of Harbour Works from its home. */
export async function openCompany(page: Page, row: 'My time' | 'Approvals'): Promise<void> {
  await tab(page, 'Home').click();
  await tab(page, 'Harbour Works').click();
  await open(page, row);
}

/** Picks such a day of the next month in the calendar on show, one in its middle, and gives its name. */
export async function workday(page: Page, weekday: string): Promise<string> {
  await button(page, 'Next month').click();
  const day = page.getByRole('button', { name: new RegExp(`^${weekday}\\b`) }).nth(2);
  const name = await day.getAttribute('aria-label');
  await day.click();
  return name ?? '';
}

/** Somebody new on the server, without friends or communities. */
export const settle = ({ server }: Flow, displayName: string): Account =>
  addResident(server.world, displayName);

export const accountOf = ({ server }: Flow, displayName: string): Account =>
  [...server.world.accounts.values()].find((account) => account.displayName === displayName)!;
