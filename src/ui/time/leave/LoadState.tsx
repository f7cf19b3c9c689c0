import type { MyTimeState } from '../../../time/leave/myTime';
import { LoadLine } from '../kit/LoadLine';

interface LoadStateProps {
  readonly t: Pick<MyTimeState, 'loadTimedOut'>;
  /** What is awaited, as the beginning of a sentence. */
  readonly what: string;
  readonly onRetry: () => void;
}

export const LoadState = ({ t, what, onRetry }: LoadStateProps) =>
  t.loadTimedOut ? (
    <LoadLine text={`${what} didn’t load.`} onRetry={onRetry} />
  ) : (
    <LoadLine text="Loading…" />
  );
