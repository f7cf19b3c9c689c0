// The browser's own file dialog.
import { log } from '../log';

export interface PickRequest {
  readonly what: 'pictures' | 'videos' | 'pictures and videos' | 'files';
  readonly multiple: boolean;
}

export interface Pickers {
  /** Empty when the person turns back; rejects when the dialog can't open. Browsers set no limit to `multiple`. */
  pick(request: PickRequest): Promise<readonly File[]>;
}

const ACCEPTED: Readonly<Record<PickRequest['what'], string>> = {
  pictures: 'image/*',
  videos: 'video/*',
  'pictures and videos': 'image/*,video/*',
  files: '',
};

export const pickers: Pickers = {
  pick: ({ what, multiple }) =>
    new Promise((resolve, reject) => {
      const input = document.createElement('input');
      input.type = 'file';
      input.accept = ACCEPTED[what];
      input.multiple = multiple;
      input.hidden = true;
      const settle = () => {
        input.remove();
        resolve([...(input.files ?? [])]);
      };
      input.addEventListener('change', settle);
      input.addEventListener('cancel', settle);
      // An input that isn't part of the page can be cleared away while its dialog is open.
      document.body.append(input);
      try {
        // Unlike a click, this says so when the browser refuses, as it does without a tap just before.
        input.showPicker();
      } catch (error) {
        input.remove();
        reject(error);
      }
    }),
};

/**
 * The contents of a picked file, to be called as soon as it is picked. Android's photo picker and cloud storages may
 * name another date for the same file a moment later: the browser then takes it for changed, and refuses to read it.
 * Only a reading that has begun goes on.
 */
export async function copyPicked(file: Blob): Promise<Blob> {
  const address = URL.createObjectURL(file);
  try {
    // Read by address, the browser copies the file itself: onto its disk if it is large, never into the page's memory.
    return await (await fetch(address)).blob();
  } catch (error) {
    // Most likely there is no room for a copy. The file itself may still be readable.
    log.warn('[pickers] could not copy what was picked', error);
    return file;
  } finally {
    URL.revokeObjectURL(address);
  }
}
