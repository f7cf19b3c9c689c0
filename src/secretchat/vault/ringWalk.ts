import type { RingRequest, RingResult } from '../../e2e/devices/ring';

export interface RingWalk {
  readonly gen: Generator<RingRequest, RingResult, unknown>;
}
