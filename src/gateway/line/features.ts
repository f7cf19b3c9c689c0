const FLAGS = [
  'aiDms',
  'aiReach',
  'aiSettings',
  'avatars',
  'callbackRequests',
  'chatSendNonce',
  'deviceKeys',
  'fileRelay',
  'flexHours',
  'forwardMedia',
  'forwarding',
  'holidays',
  'jumpToMessage',
  'leaveCancel',
  'leaveCarry',
  'leaveSpans',
  'longMessages',
  'mediaAttachments',
  'mediaDirect',
  'mediaEpochs',
  'mediaRerequest',
  'mediaTiers',
  'search',
  'secretChats',
  'secretText',
  'secretV2',
  'sickReports',
  'teamAbsences',
  'unifiedFiles',
  'videoAttachments',
  'workLocations',
  'workPatterns',
] as const;

/** What the server can do. A flag is on only when it is exactly true. */
export type ServerFeatures = { readonly [Flag in (typeof FLAGS)[number]]?: boolean } & {
  readonly relayMaxBytes?: number;
};

export const NO_FEATURES: ServerFeatures = {};

/** Reads a frame's feature map: flags that are exactly true, and nothing the app does not know. */
export function readFeatures(value: unknown): ServerFeatures {
  if (typeof value !== 'object' || value === null) return NO_FEATURES;
  const given = value as Readonly<Record<string, unknown>>;
  const features: { -readonly [K in keyof ServerFeatures]: ServerFeatures[K] } = {};
  for (const flag of FLAGS) if (given[flag] === true) features[flag] = true;
  if (Number.isFinite(given.relayMaxBytes)) features.relayMaxBytes = given.relayMaxBytes as number;
  return features;
}

/** The old map when the new one says the same, so that a reconnect draws no screen again. */
export function keepFeatures(old: ServerFeatures, next: ServerFeatures): ServerFeatures {
  const same = old.relayMaxBytes === next.relayMaxBytes && FLAGS.every((flag) => old[flag] === next[flag]);
  return same ? old : next;
}
