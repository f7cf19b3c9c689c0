import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { notifications, unescapeHtml } from './notifications';

test('escaped texts read as they were written', () => {
  expect(unescapeHtml('a &lt;b&gt; &amp;amp; &amp;lt;')).toBe('a <b> &amp; &lt;');
});

test('a notification is shown, listed, replaced by its id and taken away', async () => {
  const browser = cdp() as unknown as {
    send(method: string, params?: object): Promise<{ targetInfo: { browserContextId: string } }>;
  };
  const { browserContextId } = (await browser.send('Target.getTargetInfo')).targetInfo;
  await browser.send('Browser.grantPermissions', { permissions: ['notifications'], browserContextId });
  expect(notifications.permission()).toBe('granted');
  const show = (id: string, title: string) =>
    notifications.display({
      id,
      channelId: 'time-v1',
      title,
      body: 'b',
      actions: [{ title: 'Approve', pressActionId: 'approve' }],
    });
  await show('time:1', 'One');
  await show('time:1', 'Two');
  await show('time:2', 'Three');
  expect((await notifications.displayed()).map(({ id }) => id).sort()).toEqual(['time:1', 'time:2']);
  await notifications.cancel('time:1');
  expect(await notifications.displayed()).toMatchObject([{ id: 'time:2', title: 'Three' }]);
  await notifications.cancel('time:2');
  await show('time:\ud83d', 'Half an emoji');
  expect(await notifications.displayed()).toEqual([]);
});
