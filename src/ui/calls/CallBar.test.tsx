import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { CallBar } from './CallBar';

test('the call bar announces the state of the call, but not its title, which may say that a friend has left', async () => {
  const bar = (label: string, title: string) => (
    <CallBar label={label} title={title} topInset={0} onReturn={() => {}} onLeave={() => {}} />
  );
  const said = () => [...document.querySelectorAll('[aria-live]')].map((region) => region.textContent);
  const { rerender } = await render(bar('In call · 2 people', 'Ben'));
  await rerender(bar('In call', 'No longer in the call: Ben'));
  await expect.poll(said).toEqual(['In call']);
});
