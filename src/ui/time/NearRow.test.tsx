import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Text } from '../Text';
import { NearRow } from './NearRow';

test('a row that comes near while the phone is too busy to say so at once is drawn', async () => {
  let tell: (seen: readonly { readonly isIntersecting: boolean }[]) => void = () => {};
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(told: typeof tell) {
        tell = told;
      }
      observe() {}
      disconnect() {}
    },
  );
  await render(
    <NearRow height={100} text="Ann">
      <Text>Ann’s request</Text>
    </NearRow>,
  );
  tell([{ isIntersecting: false }, { isIntersecting: true }]);
  await expect.element(page.getByText('Ann’s request')).toBeVisible();
  vi.unstubAllGlobals();
});
