import { expect, keptOffline, test } from './harness';
import { button, tab } from './steps';

test('the app installs, and opens without a connection', async ({ flow }) => {
  const ada = await flow.signedIn('ada', { expected: [/ERR_INTERNET_DISCONNECTED/] });
  const browser = await ada.context().newCDPSession(ada);
  expect((await browser.send('Page.getAppManifest')).errors).toEqual([]);
  const { installabilityErrors } = await browser.send('Page.getInstallabilityErrors');
  // The tests' browser forgets everything, and installs nothing for that reason alone.
  expect(installabilityErrors.map(({ errorId }) => errorId)).toEqual(['in-incognito']);
  await keptOffline(ada);
  await ada.context().setOffline(true);
  await ada.reload();
  await ada.getByRole('tablist').waitFor();
});

test('at the first visit, too, a screen opens though the server has newer files only', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  await keptOffline(ada);
  // What the worker gives out itself never comes by here.
  await ada.route('**/assets/**', (route) => route.fulfill({ status: 404 }));
  await tab(ada, 'You').click();
  await button(ada, 'Sign out').waitFor();
});

test('no other page can have the app in a frame, with the server or without', async ({ flow }) => {
  const { headers } = await fetch(flow.address);
  expect(headers.get('Content-Security-Policy')).toBe("frame-ancestors 'none'");
  const ada = await flow.signedIn('ada', { expected: [/frame-ancestors/, /ERR_BLOCKED_BY_RESPONSE/] });
  await keptOffline(ada);
  const around = await ada.context().newPage();
  await around.goto(`${flow.address}/practice`);
  const frame = async () => {
    await around.evaluate(async (address) => {
      const frame = document.createElement('iframe');
      frame.src = address;
      document.body.append(frame);
      await new Promise((loaded) => {
        frame.onload = loaded;
      });
    }, flow.address);
    return around.frames().at(-1)!.url();
  };
  expect(await frame()).toMatch(/^chrome-error:/);
  await ada.context().setOffline(true);
  expect(await frame()).toMatch(/^chrome-error:/);
});
