import { randomUuid } from '../platform/random';

/** A new id that nobody can guess or meet twice. */
export const newId = (): string => randomUuid();
