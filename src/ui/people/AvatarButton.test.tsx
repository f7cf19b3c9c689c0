import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Avatar } from '../controls/Avatar';
import { AvatarButton } from './AvatarButton';

test('a small picture can be pressed within the full size of a touch target', async () => {
  const onPress = vi.fn();
  await render(
    <div style={{ padding: 30, width: 32 }}>
      <AvatarButton label="Ann" tag="#0042" size={32} onPress={onPress}>
        <Avatar size={32} name="Ann" />
      </AvatarButton>
    </div>,
  );
  const { left, top } = page
    .getByRole('button', { name: "View Ann's profile, #0042" })
    .element()
    .getBoundingClientRect();
  for (const beyond of [7, 10]) {
    (document.elementFromPoint(left - beyond, top + 16) as HTMLElement).click();
  }
  expect(onPress).toHaveBeenCalledOnce();
});
