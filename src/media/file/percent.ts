/** Passes a fraction on only when the whole percent has changed. */
export function eachPercent(tell?: (fraction: number) => void): (fraction: number) => void {
  if (!tell) return () => {};
  let last = -1;
  return (fraction) => {
    const percent = Math.floor(fraction * 100);
    if (percent === last) return;
    last = percent;
    tell(fraction);
  };
}
