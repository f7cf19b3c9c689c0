import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { CallBar } from './CallBar';

test('the bar says how the call stands, and leaves it to others to say who has gone', async () => {
  const bar = (label: string, title: string) => (
    <CallBar label={label} title={title} topInset={0} onReturn={() => {}} onLeave={() => {}} />
  );
  const said = () => [...document.querySelectorAll('[aria-live]')].map((region) => region.textContent);
  const { rerender } = await render(bar('In call · 2 people', 'Ben'));
  await rerender(bar('In call', "Ben isn't in the call any more."));
  await expect.poll(said).toEqual(['In call']);
});
