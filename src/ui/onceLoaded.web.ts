/** Props for an `img`. React reports no load event for an image that finished, or failed, before it was inserted. */
export const onceLoaded = (then: (image: HTMLImageElement) => void) => ({
  ref: (image: HTMLImageElement | null) => {
    if (image?.complete) then(image);
  },
  onLoad: ({ currentTarget }: { readonly currentTarget: HTMLImageElement }) => then(currentTarget),
});
