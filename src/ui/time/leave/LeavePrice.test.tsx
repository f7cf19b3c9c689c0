import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { translate } from '../../../platform/doubles/translate';
import { LeavePrice } from './LeavePrice';

test('on a page that the browser translates, the price still changes with the days', async () => {
  const ofDays = (text: string, left: string | null) => {
    const after = left === null ? null : { text: left, approx: null, over: false };
    return <LeavePrice preview={{ big: [{ text }], after, notes: [], small: null, over: false }} />;
  };
  const { container, rerender } = await render(ofDays('This uses 8h', '192h left'));
  translate(container);
  await rerender(ofDays('This uses 16h — charged to 2026 and 2027’s leave', null));
  expect(container.textContent).toBe('This uses 16h — charged to 2026 and 2027’s leave');
});
