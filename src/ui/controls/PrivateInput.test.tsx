import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PrivateInput } from './PrivateInput';

function Field() {
  const [text, setText] = useState('');
  return <PrivateInput multiline numberOfLines={1} value={text} onChangeText={setText} />;
}

test('a field is as high as its text, also in a browser without a style for that', async () => {
  const supports = vi.spyOn(CSS, 'supports').mockReturnValue(false);
  await render(<Field />);
  const field = page.getByRole('textbox').element();
  const { clientHeight: line } = field;
  await userEvent.type(field, 'One{Enter}Two{Enter}Three');
  expect(field.clientHeight).toBe(3 * line);
  await userEvent.clear(field);
  expect(field.clientHeight).toBe(line);
  supports.mockRestore();
});
