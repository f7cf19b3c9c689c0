import type { AbortReason } from './fileFrames';

export type FileChannelFailure = 'connection' | 'protocol' | 'hash-mismatch' | 'aborted' | 'rejected';

/** Why a file didn't get through. */
export class FileChannelError extends Error {
  override name = 'FileChannelError';

  constructor(
    readonly kind: FileChannelFailure,
    /** Whether what has arrived may be kept, for a later channel to go on from there. */
    readonly resumable: boolean,
    message: string,
    /** What the other end is told. */
    readonly reason: AbortReason = kind,
  ) {
    super(message);
  }
}

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** What goes wrong in the work breaks the connection, unless it says otherwise itself. */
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
