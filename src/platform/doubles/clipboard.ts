import type { Clipboard } from '../clipboard';
import { createListeners } from '../listeners';

export interface FakeClipboard extends Clipboard {
  text: string;
  /** False while another window is in front. */
  inFront: boolean;
  mayRead: boolean;
  return(): void;
  readonly listeners: number;
}

export function createFakeClipboard(): FakeClipboard {
  const returns = createListeners<void>();
  const board: FakeClipboard = {
    text: '',
    inFront: true,
    mayRead: true,
    async setText(text) {
      if (!board.inFront) throw new Error('not in front');
      board.text = text;
    },
    async getText() {
      if (!board.inFront || !board.mayRead) throw new Error('not in front');
      return board.text;
    },
    canReadLater: async () => board.mayRead,
    onReturn: returns.add,
    return() {
      board.inFront = true;
      returns.call();
    },
    get listeners() {
      return returns.size;
    },
  };
  return board;
}
