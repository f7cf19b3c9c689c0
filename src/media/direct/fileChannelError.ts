import type { AbortReason } from './fileFrames';

export type FileChannelFailure = 'connection' | 'protocol' | 'hash-mismatch' | 'aborted' | 'rejected';

interface FailureDetails {
  /** Whether the bytes received may be kept, so that a later channel can resume. */
  readonly resumable: boolean;
  /** The reason in the `abort` frame to the other device; the kind of the failure unless given. */
  readonly reason?: AbortReason | undefined;
}

/** Why a file didn't get through. */
export class FileChannelError extends Error {
  override name = 'FileChannelError';

  readonly resumable: boolean;
  readonly reason: AbortReason;

  constructor(
    readonly kind: FileChannelFailure,
    message: string,
    { resumable, reason = kind }: FailureDetails,
  ) {
    super(message);
    this.resumable = resumable;
    this.reason = reason;
  }
}

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/**
 * Runs a step of a transfer. Any error but a `FileChannelError` counts as a broken connection, after which the transfer
 * can resume.
 */
export async function breaking<T>(
  what: string,
  work: () => T | Promise<T>,
  reason?: AbortReason,
): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof FileChannelError) throw error;
    throw new FileChannelError('connection', `${what}: ${textOf(error)}`, { resumable: true, reason });
  }
}
