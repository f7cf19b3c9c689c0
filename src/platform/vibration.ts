/** A short buzz, on devices that have one. */
export function pulse(ms: number): void {
  navigator.vibrate?.(ms);
}
