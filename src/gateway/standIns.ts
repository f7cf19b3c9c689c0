// Subsystems that are not built yet. Each keeps its place among the synchronisers and names what it will
// be given; the real one replaces it by its import in the hub.

import { Signal } from '../state/fieldStore';
import type { Holder, SendFrame, Synchroniser } from './contracts';
import { createSynchroniser } from './dispatch';

const idle = <Api extends object>(api: Api): Synchroniser<Api> =>
  createSynchroniser({ source: new Signal(), api: () => api, handlers: {}, reset() {} });

export interface FileSyncOptions {
  readonly send: SendFrame;
  readonly selfIdRef: Holder<string | null>;
}
export const createFileSync = (_options: FileSyncOptions) => idle({});

export interface MediaSyncOptions {
  readonly send: SendFrame;
  readonly selfIdRef: Holder<string | null>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly onMediaUnsent?: ((mediaIds: readonly string[], keepQuarantine: boolean) => void) | undefined;
  readonly onMediaKeyNotice?: ((notice: never) => void) | undefined;
  readonly deviceKeys?: object | undefined;
  readonly mediaHolder?: object | undefined;
  readonly reportEvidenceHost?: object | undefined;
}
export const createMediaSync = (_options: MediaSyncOptions) => idle({});

export const createDirectSync = (_options: { readonly send: SendFrame }) => idle({});

export const createWorkLocationSync = (_options: { readonly send: SendFrame }) => idle({});

interface SecretSyncController {
  readonly v2Capable: boolean;
}

export interface SecretSyncOptions {
  readonly send: SendFrame;
  readonly host?: object | undefined;
  readonly device?: object | undefined;
  readonly httpPost: (path: string, fields: object) => Promise<{ readonly status: number }>;
}
export const createSecretSync = (_options: SecretSyncOptions) =>
  idle<{ readonly controller: SecretSyncController | null }>({ controller: null });

export interface SecretDmSyncOptions {
  readonly send: SendFrame;
  readonly identity: SecretSyncController | null;
  readonly onIncoming?: ((peerId: string, message: never) => void) | undefined;
  readonly onReadElsewhere?: ((peerId: string, upToTs: number) => void) | undefined;
  readonly yieldEvery?: (() => Promise<void>) | undefined;
  readonly outbox?: object | undefined;
}
export const createSecretDmSync = (_options: SecretDmSyncOptions) =>
  idle<{ readonly controller: object | null }>({ controller: null });
