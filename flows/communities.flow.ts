import { befriend } from '../practice-server/people/friends';
import { expect, shown, test } from './harness';
import { accountOf, act, back, button, open, say, settle, tab } from './steps';

test('friends talk in a group and pass a message on to a channel', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  const cleo = await flow.signedIn('cleo');
  await open(ada, 'Weekend hike');
  await open(cleo, 'Weekend hike');
  await say(ada, 'I have the map');
  await shown(cleo, 'I have the map').waitFor();
  await act(cleo, 'I have the map', 'Forward');
  await button(cleo, 'Channel general in Lakeside Club').click();
  await shown(cleo, 'Forwarded to general').waitFor();
  await back(cleo);
  await tab(cleo, 'Home').click();
  await open(cleo, 'general');
  await shown(cleo, 'I have the map').waitFor();
});

test('links in messages lead into a community and to a friend, and a search to an old message', async ({
  flow,
}) => {
  befriend(settle(flow, 'Dora'), accountOf(flow, 'Ada'));
  const { discriminator } = accountOf(flow, 'Emil');
  const ada = await flow.signedIn('ada');
  const dora = await flow.signedIn('dora');
  await tab(ada, 'Friends').click();
  await button(ada, /^Chat with Dora\b/).click();
  await say(
    ada,
    `Join us: rozerivu://invite/LAKESIDE and ask [Emil](rozerivu://friend/Emil%23${discriminator})`,
  );

  await open(dora, 'Ada');
  await dora.getByText('Emil', { exact: true }).click();
  await expect.poll(() => dora.getByRole('textbox').last().inputValue()).toBe(`Emil#${discriminator}`);
  await dora.keyboard.press('Escape');
  await button(dora, 'Join Lakeside Club').click();
  await shown(dora, 'Joined Lakeside Club').waitFor();
  await button(dora, 'Joined, open Lakeside Club').click();
  await shown(dora, 'Text channels').waitFor();

  await tab(dora, 'Messages').click();
  await button(dora, 'Search all messages').click();
  await dora.getByRole('textbox').fill('17');
  await dora.getByText('17', { exact: true }).last().click();
  await shown(dora, 'counting').waitFor();
  await shown(dora, '17').waitFor();
  expect(await dora.getByText('117', { exact: true }).count()).toBe(0);
});
