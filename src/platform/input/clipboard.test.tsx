import { Modal, Pressable, Text, TextInput } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { clipboard } from './clipboard';

afterEach(() => vi.restoreAllMocks());

/** As on plain http, where browsers have no `navigator.clipboard`. */
const takeClipboardAway = () =>
  vi.spyOn(navigator, 'clipboard', 'get').mockReturnValue(undefined as unknown as Clipboard);

test('a text is copied out of an open sheet, which holds on to the focus', async () => {
  takeClipboardAway();
  await render(
    <Modal visible>
      <Pressable role="button" onPress={() => clipboard.setText('two\nlines')}>
        <Text>Copy</Text>
      </Pressable>
      <TextInput aria-label="Paste here" multiline />
    </Modal>,
  );
  const copy = page.getByRole('button', { name: 'Copy' });
  await copy.click();
  await expect.element(copy).toHaveFocus();
  const field = page.getByLabelText('Paste here');
  await field.click();
  await userEvent.keyboard('{Control>}v{/Control}');
  await expect.element(field).toHaveValue('two\nlines');
});

test('copying rejects when nothing was copied', async () => {
  takeClipboardAway();
  vi.spyOn(document, 'execCommand').mockReturnValue(false);
  await expect(clipboard.setText('text')).rejects.toThrow('could not be copied');
});
