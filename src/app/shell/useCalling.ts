import type { CallActions } from '../../calls/controller/types';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';

interface Calling extends CallActions {
  /** A call rings out or runs, so that no other can begin. */
  readonly callBusy: boolean;
}

/** How screens begin calls, and whether they can now. */
export function useCalling(): Calling {
  const { call } = usePhone().calls;
  const callBusy = useStore(call, ({ phase }) => phase !== 'idle');
  return { ...call.get(), callBusy };
}
