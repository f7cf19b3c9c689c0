// Session descriptions are texts of lines: first the connection as a whole, then a section for each medium.

/** The most that shared sound may take, in bits a second. */
export const SCREEN_AUDIO_MAX_BPS = 128_000;

const OPUS_PARAMETERS = Object.entries({
  stereo: 1,
  'sprop-stereo': 1,
  maxaveragebitrate: SCREEN_AUDIO_MAX_BPS,
});

function withParameter(parameters: string, name: string, value: number): string {
  const present = new RegExp(`((?:^|;) *${name}=)[^;]*`);
  return present.test(parameters)
    ? parameters.replace(present, (_, start) => start + value)
    : `${parameters};${name}=${value}`;
}

/** Browsers ask for speech in mono; music and shared sound need more. */
export function enableOpusStereo(sdp: string): string {
  const opus = new Set([...sdp.matchAll(/^a=rtpmap:(\d+) opus\/48000\b/gim)].map(([, payload]) => payload));
  return sdp.replace(/^(a=fmtp:(\d+) )(.*)/gm, (line, start, payload, parameters) =>
    opus.has(payload)
      ? start + OPUS_PARAMETERS.reduce((text, [name, value]) => withParameter(text, name, value), parameters)
      : line,
  );
}

/** The ids of the sections of one kind, in their order. */
export const midsInOrder = (sdp: string, kind: 'audio' | 'video'): string[] =>
  sdp
    .split(/^m=/m)
    .slice(1)
    .filter((section) => section.startsWith(`${kind} `))
    .flatMap((section) => /^a=mid:(.*)/m.exec(section)?.[1]?.trim() ?? []);

/** The description without its media sources (SSRCs), as from a device that doesn't announce them. */
export const withoutSources = (sdp: string): string => sdp.replace(/^a=ssrc.*\r\n/gm, '');
