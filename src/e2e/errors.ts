export type SecretErrorKind =
  'bad-input' | 'bad-roster' | 'bad-sig' | 'bad-chain' | 'bad-envelope' | 'bad-seal' | 'bad-provision';

/** What the codecs of the secret chats throw. Messages are short fixed texts that name the field or rule. */
export class SecretError extends Error {
  override readonly name = 'SecretError';

  constructor(
    readonly kind: SecretErrorKind,
    message: string,
  ) {
    super(message);
  }
}

type WrapErrorKind = 'bad-input' | 'bad-wrap' | 'bad-pub';

/** What the media-key wraps and length-prefixed texts throw. */
export class WrapError extends Error {
  override readonly name = 'WrapError';

  constructor(
    readonly kind: WrapErrorKind,
    message: string,
  ) {
    super(message);
  }
}

export function demand(holds: boolean, kind: SecretErrorKind, message: string): asserts holds {
  if (!holds) throw new SecretError(kind, message);
}

/** The step's result, or null when it throws. For readers that return null for any fault. */
export function orNull<T>(step: () => T): T | null {
  try {
    return step();
  } catch {
    return null;
  }
}
