import { TextInput } from 'react-native';
import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { tellEnterFromChoosing } from './enterKey';

test('Enter submits while the keyboard holds the last word for corrections, but not when it chooses a word', async () => {
  tellEnterFromChoosing();
  const phone = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  const onSubmit = vi.fn();
  const screen = await render(<TextInput autoFocus aria-label="Code" onSubmitEditing={onSubmit} />);
  await expect.element(screen.getByLabelText('Code')).toHaveFocus();
  await phone.send('Input.imeSetComposition', { text: 'HARBOUR', selectionStart: 7, selectionEnd: 7 });
  const press = (windowsVirtualKeyCode: number) =>
    phone.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode });
  await press(229);
  expect(onSubmit).not.toHaveBeenCalled();
  await press(13);
  await expect.poll(() => onSubmit.mock.calls.length).toBe(1);
});
