import { afterEach, expect, test } from 'vitest';
import { coverPage } from './ariaHidden';

afterEach(() => document.body.replaceChildren());

test('a window that takes the focus late still has what lies behind it hidden', async () => {
  const [app, sheet] = [document.createElement('main'), document.createElement('div')];
  const button = document.createElement('button');
  app.append(button);
  document.body.append(app, sheet);
  button.focus();
  /** Elements that were hidden while they held the focus, which browsers refuse. */
  const refused: Element[] = [];
  const note = new MutationObserver(() => {
    if (app.ariaHidden && app.contains(document.activeElement)) refused.push(app);
  });
  note.observe(app, { attributes: true });
  const uncover = coverPage(sheet);
  await expect.poll(() => app.ariaHidden).toBe('true');
  expect(refused).toEqual([]);
  uncover();
  await expect.poll(() => app.ariaHidden).toBe(null);
  note.disconnect();
});
