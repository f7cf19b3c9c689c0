import { Text, TextInput, View } from 'react-native';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { withinLine } from '../locale';
import { keepMarksOut } from './bidiMarks';

/**
 * Sends the element a copy or paste event, without the real clipboard, which all tests share. Gives the text that the
 * app has put there; null when the app leaves the event to the browser.
 */
function tell(kind: 'copy' | 'paste', element: Element, text = ''): string | null {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true });
  return element.dispatchEvent(event) ? null : clipboardData.getData('text/plain');
}

test('a name in Hebrew or Arabic is copied from a line and pasted as it is spelt', async () => {
  keepMarksOut();
  await render(
    <View>
      <Text>Your handle: {withinLine('דנה')}#0042</Text>
      <TextInput aria-label="Search" />
      <TextInput aria-label="Message" multiline />
    </View>,
  );
  const line = page.getByText('Your handle').element();
  getSelection()!.selectAllChildren(line);
  expect(tell('copy', line)).toBe('Your handle: דנה#0042');

  // Other programs copy the name with marks of their own.
  const marked = '\u200f\u202bדנה\u202c#0042';
  const search = page.getByLabelText('Search');
  await search.click();
  await userEvent.keyboard('To ');
  tell('paste', search.element(), marked);
  await expect.element(search).toHaveValue('To דנה#0042');
  expect(tell('paste', page.getByLabelText('Message').element(), marked)).toBeNull();
});
