import { seedPictures } from '../practice-server/media/seedPictures';
import { shown, test } from './harness';
import { button, open, tab } from './steps';

test('a message that is forwarded takes its picture along', async ({ flow }) => {
  await seedPictures(flow.server.hub);
  const ada = await flow.signedIn('ada');
  const cleo = await flow.signedIn('cleo');
  await tab(ada, 'Home').click();
  await open(ada, 'general');
  await ada
    .getByText(/^The lake was frozen/)
    .first()
    .click({ delay: 700 });
  await button(ada, 'Forward').click();
  await shown(ada, '1 attachment').waitFor();
  await button(ada, 'Direct message, Cleo').click();
  await shown(ada, 'Forwarded to Cleo').waitFor();
  await open(cleo, 'Ada');
  await cleo
    .getByText(/Attachment$/)
    .first()
    .waitFor();
});
