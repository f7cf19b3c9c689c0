import { touch } from '../theme';

/** How far the touch area of a control must extend beyond each edge to reach the full size. */
export function hitSlopFor(size: number): number {
  return Math.max(0, Math.round((touch.min - size) / 2));
}
