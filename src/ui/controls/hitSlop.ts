import { touch } from '../theme';

/** How far a control of this size must reach beyond each edge to be a full touch target. */
export function hitSlopFor(size: number): number {
  return Math.max(0, Math.round((touch.min - size) / 2));
}
