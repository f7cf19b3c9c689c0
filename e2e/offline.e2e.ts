import { expect, keptOffline, test } from './harness';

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
