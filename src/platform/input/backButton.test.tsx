import { useState } from 'react';
import { Modal, Text, TextInput } from 'react-native';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { backButton } from './backButton';

function Sheet() {
  const [open, setOpen] = useState(true);
  return (
    <Modal visible={open} onRequestClose={() => setOpen(false)}>
      <Text>the sheet</Text>
    </Modal>
  );
}

test.each([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['the browser’s back', async () => history.back()],
])('%s closes an open modal first and then asks the newest layer', async (_, press) => {
  const older = vi.fn(() => true);
  const newer = vi.fn(() => true);
  const stops = [backButton.onPress(older), backButton.onPress(newer)];
  const screen = await render(<Sheet />);
  await expect.element(screen.getByText('the sheet')).toBeVisible();

  await press();
  await expect.element(screen.getByText('the sheet')).not.toBeInTheDocument();
  expect(newer).not.toHaveBeenCalled();

  await press();
  await expect.poll(() => newer.mock.calls.length).toBe(1);
  newer.mockReturnValue(false);
  await press();
  await expect.poll(() => older.mock.calls.length).toBe(1);
  for (const stop of stops) stop();
});

test('presses that come faster than the page, or without a touch between them, each close something', async () => {
  const back = vi.fn(() => true);
  const stop = backButton.onPress(back);
  await userEvent.keyboard('a');
  // An entry added without a touch would make the browser's back button skip the page.
  const added = vi.spyOn(history, 'pushState');
  history.go(-2);
  await expect.poll(() => back.mock.calls.length).toBe(2);
  history.back();
  await expect.poll(() => back.mock.calls.length).toBe(3);
  await userEvent.keyboard('{Alt>}{ArrowLeft}{/Alt}{Escape}');
  expect(added).not.toHaveBeenCalled();
  stop();
});

test('Escape in a field goes back, unless the field has used it', async () => {
  const back = vi.fn(() => true);
  const stop = backButton.onPress(back);
  const keep = (event: { preventDefault(): void }) => event.preventDefault();
  const screen = await render(
    <>
      <TextInput aria-label="plain" />
      <TextInput aria-label="greedy" onKeyPress={keep} />
    </>,
  );
  await screen.getByLabelText('greedy').click();
  await userEvent.keyboard('{Escape}');
  expect(back).not.toHaveBeenCalled();
  await screen.getByLabelText('plain').click();
  await userEvent.keyboard('{Escape}');
  expect(back).toHaveBeenCalledOnce();
  stop();
});
