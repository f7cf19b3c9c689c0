import { test as anyTime, shown } from './harness';
import { act, button, field, open, say, settle, tab } from './steps';

const test = anyTime.override('startsAt', Date.parse('2026-12-01T10:00:00Z'));
/** The time that passes between two people's steps. */
const A_MINUTE = 60_000;

test('two people find one another by handle, become friends and talk', async ({ flow }) => {
  settle(flow, 'Dora');
  const dora = await flow.signedIn('dora');
  const ben = await flow.signedIn('ben');
  await tab(ben, 'You').click();
  const handle = await ben.getByText(/^Ben#\d+$/).innerText();

  await tab(dora, 'Friends').click();
  await button(dora, 'Add a friend').last().click();
  await dora.getByRole('textbox').fill(handle);
  await dora.keyboard.press('Enter');
  await shown(ben, 'Dora sent you a friend request — see Friends').waitFor();
  await flow.passTime(A_MINUTE);
  await tab(ben, 'Friends').click();
  await tab(ben, 'Pending').click();
  await button(ben, 'Accept friend request from Dora').click();

  await button(dora, /^Chat with Ben\b/).click();
  await say(dora, 'Hello Ben, it is **me**');
  await shown(dora, 'Delivered').waitFor();
  await flow.passTime(A_MINUTE);
  await tab(ben, 'Messages').click();
  await open(ben, 'Dora');
  await dora
    .getByText(/^Seen /)
    .first()
    .waitFor();

  await flow.passTime(A_MINUTE);
  await field(ben).pressSequentially('Good to');
  await shown(dora, 'Ben is typing…').waitFor();
  await field(ben).pressSequentially(' see you');
  await button(ben, 'Send').click();
  await act(dora, 'Good to see you', '❤️');
  await button(ben, /❤️/).waitFor();

  await act(ben, 'Good to see you', 'Edit');
  await field(ben).fill('Good to hear you');
  await button(ben, 'Save changes').click();
  await act(dora, 'Good to hear you', 'Reply');
  await say(dora, 'And you!');
  // The edited text stands in the message itself and in the quote of the reply.
  await ben.getByText('Good to hear you').nth(1).waitFor();
  await act(dora, 'And you!', 'Delete');
  await button(dora, 'Delete').last().click();
  await shown(ben, 'And you!').waitFor({ state: 'detached' });

  // While a profile is open, the focus can't reach the chat beneath it; afterwards it returns to the name.
  const name = button(dora, "View Ben's profile");
  await name.press('Enter');
  await field(dora).waitFor({ state: 'hidden' });
  await dora.keyboard.press('Escape');
  await name.and(dora.locator(':focus')).waitFor();
});
