import type { Locator, Page } from 'playwright-core';
import { expect, shown, test } from './harness';
import { stopsOf } from './screenReader';
import { back, button, field, open, tab } from './steps';

/** How a screen reader presses a button: the button has the focus then, unlike under a finger. */
const press = (what: Locator) =>
  what.evaluate((element: HTMLElement) => {
    element.focus();
    element.click();
  });

test('the edges of a phone’s screen, its keyboard and its screen reader', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  const ben = await flow.signedIn('ben');
  const phone = await ada.context().newCDPSession(ada);
  const stops = () => stopsOf(ada);

  // The phone tells late how much of the screen its gesture bar takes.
  const endOfTabs = async () => {
    const { y, height } = (await tab(ada, 'You').boundingBox())!;
    return ada.viewportSize()!.height - y - height;
  };
  expect(await endOfTabs()).toBeCloseTo(0, 0);
  await phone.send('Emulation.setSafeAreaInsetsOverride', { insets: { bottom: 48 } });
  await expect.poll(endOfTabs).toBeCloseTo(48, 0);

  // The keyboard still holds the typed word for corrections when its Send key is pressed.
  await tab(ada, 'Friends').click();
  await expect
    .poll(stops)
    .toContain('button: Chat with Ben, Online on phone, 1 unread — Long-press for more actions.');
  await button(ada, 'Add a friend').first().click();
  await ada.getByRole('textbox').focus();
  await phone.send('Input.imeSetComposition', { text: 'Emil', selectionStart: 4, selectionEnd: 4 });
  await phone.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 });
  await ada.getByText(/^Include the #number/).waitFor();

  // The screen reader hears which conversation opens, and takes each message as one.
  await tab(ada, 'Messages').click();
  await open(ada, 'Ben');
  await ada.locator('[aria-live]').getByText('Ben', { exact: true }).waitFor({ state: 'attached' });
  const first = /^generic: Ben Morning! Are we still on for lunch\? \d+:\d+/;
  await field(ada).fill('Wrong');
  await press(button(ada, 'Send'));
  await expect.poll(stops).toContain('textbox: Message Ben *');
  await shown(ben, 'Ada').waitFor();
  const messages = async () => (await stops()).filter((stop) => stop.startsWith('generic'));
  await expect
    .poll(messages)
    .toEqual([expect.stringMatching(first), expect.stringMatching(/^generic: You Wrong \d+:\d+$/)]);

  // A sheet says its name only, and after a deletion the reader goes on at the message before.
  await ada.getByText('Wrong').locator('xpath=ancestor::*[@tabindex=0][1]').press('Enter');
  await expect.poll(stops).toContain('dialog: Message actions *');
  await press(button(ada, 'Delete'));
  await shown(ada, 'Delete message?').waitFor();
  await press(button(ada, 'Delete'));
  await expect.poll(messages).toEqual([expect.stringMatching(/ \*$/)]);

  // Whoever typed on the screen sees no outline around the row that gets the focus back. It is for real keyboards.
  await field(ada).focus();
  await phone.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229 });
  await ada.goBack();
  const row = ada.locator('button:focus');
  await row.waitFor();
  const outline = () => row.evaluate((element) => getComputedStyle(element).outlineStyle);
  expect(await outline()).toBe('none');
  await ada.keyboard.press('Tab');
  expect(await outline()).toBe('auto');
});

/** The buttons and fields that reach beyond the sides of the screen. */
const beyondSides = (page: Page): Promise<string[]> =>
  page
    .locator('button:visible, [role=button]:visible, [role=tab]:visible, input:visible')
    .evaluateAll((all) =>
      all.flatMap((element) => {
        const { left, right } = element.getBoundingClientRect();
        return left <= -1 || right >= innerWidth + 1 ? [element.ariaLabel ?? element.textContent] : [];
      }),
    );

test('the app follows the letter size of the phone, and twice as large letters push nothing off the screen', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', {
    expected: [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/],
  });
  const heights = async () =>
    Promise.all(['Ben', 'B'].map(async (text) => Math.round((await shown(ada, text).boundingBox())!.height)));
  const [name = 0, initial] = await heights();
  // Stands in for `env(preferred-text-scale)`, which is always 1 on a desktop.
  await ada.addStyleTag({ content: 'html { --letters: 2 !important; }' });
  // The letter in the picture keeps its size.
  await expect.poll(heights).toEqual([expect.closeTo(2 * name, -1), initial]);
  // Who needs large letters often has everything else drawn larger, too, which leaves a narrow screen.
  await ada.setViewportSize({ width: 320, height: 640 });
  for (const place of ['Home', 'Friends', 'You', 'Messages']) {
    await tab(ada, place).click();
    expect(await beyondSides(ada)).toEqual([]);
  }
  const top = async () => (await shown(ada, 'Ben').boundingBox())!.y;
  const headerOfGroup = async () => {
    await open(ada, 'Weekend hike');
    const { height } = (await ada.getByTestId('thread-title').boundingBox())!;
    await back(ada);
    return height;
  };
  const atRest = [await top(), await headerOfGroup()];
  await flow.outage(async () => {
    await ada.getByText('Waiting for connection…').filter({ visible: true }).first().waitFor();
    expect([await top(), await headerOfGroup()]).toEqual(atRest);
  });
  await open(ada, 'Ben');
  await field(ada).fill('Some words');
  await button(ada, 'Show formatting').waitFor();
  expect(await beyondSides(ada)).toEqual([]);
});
