import type { Frame } from '../src/vocabulary/chat/outbox';

/** A text field of a frame; anything else reads as empty. */
export function text(frame: Frame, field: string): string {
  const value = frame[field];
  return typeof value === 'string' ? value : '';
}

export function number(frame: Frame, field: string): number | undefined {
  const value = frame[field];
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

export function texts(frame: Frame, field: string): string[] {
  const value = frame[field];
  return Array.isArray(value) ? value.filter((v): v is string => typeof v === 'string') : [];
}

/** A list of objects; whatever else stands in it is left out. */
export function objects(frame: Frame, field: string): Frame[] {
  const value = frame[field];
  return Array.isArray(value) ? value.filter((v): v is Frame => !!v && typeof v === 'object') : [];
}
