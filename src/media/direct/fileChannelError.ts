import type { AbortReason } from './fileFrames';

export type FileChannelFailure = 'connection' | 'protocol' | 'hash-mismatch' | 'aborted' | 'rejected';

/** Why a file didn't get through. */
export class FileChannelError extends Error {
  override name = 'FileChannelError';

  constructor(
    readonly kind: FileChannelFailure,
    /** Whether the bytes received may be kept, so that a later channel can resume. */
    readonly resumable: boolean,
    message: string,
    /** The reason in the `abort` frame to the other device. */
    readonly reason: AbortReason = kind,
  ) {
    super(message);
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
    throw new FileChannelError('connection', true, `${what}: ${textOf(error)}`, reason);
  }
}
