/** Whether the touched element lies in something that can be pulled to the right to scroll it back. */
export function canPullBack(touched: unknown): boolean {
  let element = touched instanceof Element ? touched : null;
  while (element && element.scrollLeft <= 0) element = element.parentElement;
  return element !== null;
}
