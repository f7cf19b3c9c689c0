/** For an `img`. React passes on nothing of one that has loaded, or failed, before it stood in the page. */
export const onceLoaded = (then: (image: HTMLImageElement) => void) => ({
  ref: (image: HTMLImageElement | null) => {
    if (image?.complete) then(image);
  },
  onLoad: ({ currentTarget }: { readonly currentTarget: HTMLImageElement }) => then(currentTarget),
});
