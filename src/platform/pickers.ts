// The browser's own file dialog. What is picked is read where it lies: nothing of it is copied here.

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
