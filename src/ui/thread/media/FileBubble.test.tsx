import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { TransferView } from '../../../vocabulary/files/transfers';
import { FileBubble } from './FileBubble';
import { splitName } from './filePieces';

const transfer: TransferView = {
  transferId: 't',
  direction: 'incoming',
  fromUserId: 'ann',
  toUserId: 'me',
  otherUserId: 'ann',
  name: 'quarterly-report-final-version-2.pdf',
  size: 2048,
  mime: '',
  mode: 'relay',
  phase: 'ready',
  progress: 0.42,
  ts: 0,
};
const act = {
  onSave: vi.fn(),
  onDecline: vi.fn(),
  onCancel: vi.fn(),
  onOpen: vi.fn(),
  onSaveToDevice: vi.fn(),
};

test.each<[Partial<TransferView>, running: boolean, status: string, buttons: string[], bar: string[]]>([
  [{}, false, '2 KB · Ready to download', ['Download', 'Decline quarterly-report… on-2.pdf'], []],
  [{ phase: 'downloading' }, true, '2 KB · Downloading…', ['Cancel quarterly-report… on-2.pdf'], ['42']],
  [{ phase: 'downloading' }, false, '2 KB · Downloading…', [], []],
  [{ phase: 'completed' }, false, '2 KB · Downloaded', ['Open', 'Save to…'], []],
  [{ phase: 'completed', mode: 'p2p' }, false, '2 KB · Received on your desktop', [], []],
  [{ phase: 'transferring', mode: 'p2p' }, true, '2 KB · Receiving on your desktop…', [], []],
  [{ direction: 'outgoing', phase: 'failed', error: 'No room' }, false, '2 KB · Failed · No room', [], []],
])('a file that is %o', async (more, isRunning, status, buttons, bar) => {
  await render(<FileBubble {...act} transfer={{ ...transfer, ...more }} isRunning={isRunning} />);
  await expect.element(page.getByText(status, { exact: true })).toBeVisible();
  const labels = page.getByRole('button').elements();
  expect(labels.map((button) => button.getAttribute('aria-label') ?? button.textContent)).toEqual(buttons);
  const bars = page.getByRole('progressbar').elements();
  expect(bars.map((track) => track.getAttribute('aria-valuenow'))).toEqual(bar);
});

test('each button runs its own action', async () => {
  const screen = await render(<FileBubble {...act} transfer={transfer} isRunning />);
  const press = async (phase: TransferView['phase'], ...ids: string[]) => {
    await screen.rerender(<FileBubble {...act} transfer={{ ...transfer, phase }} isRunning />);
    for (const id of ids) await page.getByTestId(`file-${id}`).click();
  };
  await press('ready', 'download', 'decline');
  await press('downloading', 'cancel');
  await press('completed', 'open', 'save-to-device');
  for (const action of Object.values(act)) expect(action).toHaveBeenCalledExactlyOnceWith('t');
});

test('a file keeps its height when its download ends', async () => {
  const heightIn = async (phase: TransferView['phase']) => {
    const { container, unmount } = await render(
      <FileBubble {...act} transfer={{ ...transfer, phase }} isRunning />,
    );
    const { clientHeight } = container;
    await unmount();
    return clientHeight;
  };
  expect(await heightIn('downloading')).toBe(await heightIn('completed'));
});

test('a long name is cut near its end, and one that reads from the right only before its extension', () => {
  expect(splitName('quarterly-report.pdf')).toEqual(['quarterly-re', 'port.pdf']);
  expect(splitName('تقرير المشروع.pdf')).toEqual(['تقرير المشروع', '.pdf']);
  expect(splitName('تقرير المشروع')).toEqual(['تقرير المشروع', '']);
});
