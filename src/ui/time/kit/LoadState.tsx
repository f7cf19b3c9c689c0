import { LoadLine } from './LoadLine';

interface LoadStateProps {
  readonly offline: boolean;
  /** Loading has timed out. */
  readonly failed: boolean;
  /** What is awaited, as the beginning of a sentence. */
  readonly what: string;
  readonly onRetry: () => void;
}

export const LoadState = ({ offline, failed, what, onRetry }: LoadStateProps) =>
  failed ? (
    <LoadLine offline={offline} text={`${what} didn’t load.`} onRetry={onRetry} />
  ) : (
    <LoadLine offline={offline} text="Loading…" />
  );
