import { afterEach, expect, test, vi } from 'vitest';
import { pickers } from './pickers';

afterEach(() => vi.restoreAllMocks());

const dialogs = () => document.querySelectorAll('input[type=file]');

test('who turns back has picked nothing, and a dialog that is refused says so', async () => {
  const open = vi.spyOn(HTMLInputElement.prototype, 'showPicker').mockImplementation(() => {});
  const nothing = pickers.pick({ what: 'pictures', multiple: true });
  dialogs()[0]!.dispatchEvent(new Event('cancel'));
  expect(await nothing).toEqual([]);

  // The browser itself refuses: nobody has tapped.
  open.mockRestore();
  await expect(pickers.pick({ what: 'files', multiple: false })).rejects.toThrow();
  expect(dialogs()).toHaveLength(0);
});
