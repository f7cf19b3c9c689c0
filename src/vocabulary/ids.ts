import { randomUuid } from '../platform/crypto/random';

/** A new random id: unique, and impossible to guess. */
export const newId = (): string => randomUuid();
