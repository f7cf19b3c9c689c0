import type { Clipboard } from '../input/clipboard';
import { createListeners } from '../listeners';

export interface FakeClipboard extends Clipboard {
  text: string;
  /** False while another window is in front. */
  inFront: boolean;
  mayRead: boolean;
  /** The person was asked whether the app may read it. */
  asked: boolean;
  return(): void;
  readonly listeners: number;
}

export function createFakeClipboard(): FakeClipboard {
  const returns = createListeners<void>();
  const board: FakeClipboard = {
    text: '',
    inFront: true,
    mayRead: true,
    asked: false,
    async setText(text) {
      if (!board.inFront) throw new Error('not in front');
      board.text = text;
    },
    async getText() {
      if (!board.inFront || !board.mayRead) throw new Error('not in front');
      return board.text;
    },
    canReadLater: async ({ asks }) => {
      board.asked ||= asks;
      return board.mayRead && board.asked;
    },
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
