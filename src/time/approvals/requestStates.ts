// The states of requests for leave and for hours. Only a pending request can be decided; approved leave can still be
// cancelled or undone.
const REQUEST_STATES = ['pending', 'approved', 'declined', 'cancelled', 'reversed'] as const;
export type RequestState = (typeof REQUEST_STATES)[number];
export type RequestMove = 'cancel' | 'approve' | 'decline' | 'reverse';

const isKnown = (state: unknown): state is RequestState => REQUEST_STATES.includes(state as RequestState);

export const parseRequestState = (state: unknown): RequestState => (isKnown(state) ? state : 'cancelled');

export const isTerminalState = (state: RequestState): boolean => state !== 'pending';

export function transitionRefusal(state: RequestState, move: RequestMove): string | null {
  if (state === 'pending') return null;
  const done = {
    approved: 'already been approved',
    declined: 'already been declined',
    reversed: 'been undone',
    cancelled: 'been cancelled',
  }[state];
  return `This request has ${done} and cannot be ${move === 'cancel' ? 'cancelled' : `${move}d`}.`;
}
