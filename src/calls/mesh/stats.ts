import type { StatsReport } from '../../platform/network/webrtc';

/** Statistics of the connection to one other participant. */
export interface StatsSample {
  /** Round-trip time in whole milliseconds. */
  readonly rtt: number | null;
  readonly packetsLost: number;
  readonly packetsReceived: number;
  readonly bytesReceived: number;
  readonly targetBitrate: number | null;
  /** What limits the quality of the outgoing video, as the browser names it. */
  readonly qualityLimitationReason: string | null;
  readonly availableOutgoingBitrate: number | null;
  /** Such as H264. */
  readonly inboundVideoCodec: string | null;
  readonly powerEfficientDecoder: boolean | null;
  readonly outboundVideoCodec: string | null;
  readonly powerEfficientEncoder: boolean | null;
}

type Entry = Readonly<Record<string, unknown>>;
type Is<T> = (value: unknown) => value is T;
const isNumber: Is<number> = (value) => typeof value === 'number';
const isText: Is<string> = (value) => typeof value === 'string';
const isFlag: Is<boolean> = (value) => typeof value === 'boolean';

const entriesOf = (report: StatsReport, type: string): Entry[] =>
  [...report.values()].filter((entry) => entry.type === type);

const videoOf = (report: StatsReport, type: string) =>
  entriesOf(report, type).filter(({ kind }) => kind === 'video');

/** Of several entries that have the field, the last counts. */
const lastOf = <T>(entries: readonly Entry[], field: string, is: Is<T>): T | null =>
  entries.map((entry) => entry[field]).findLast(is) ?? null;

const sumOf = (entries: readonly Entry[], field: string): number =>
  entries.reduce((sum, { [field]: value }) => sum + (isNumber(value) ? value : 0), 0);

function codecOf(report: StatsReport, video: readonly Entry[]): string | null {
  const id = lastOf(video, 'codecId', isText);
  const type = entriesOf(report, 'codec').findLast((entry) => entry.id === id)?.mimeType;
  return isText(type) ? type.replace(/^video\//i, '') : null;
}

export function parseInboundVideoStats(report: StatsReport) {
  const video = videoOf(report, 'inbound-rtp');
  return {
    inboundVideoCodec: codecOf(report, video),
    powerEfficientDecoder: lastOf(video, 'powerEfficientDecoder', isFlag),
  };
}

export function parseOutboundVideoStats(report: StatsReport) {
  const video = videoOf(report, 'outbound-rtp');
  return {
    targetBitrate: lastOf(video, 'targetBitrate', isNumber),
    qualityLimitationReason: lastOf(video, 'qualityLimitationReason', isText),
    outboundVideoCodec: codecOf(report, video),
    powerEfficientEncoder: lastOf(video, 'powerEfficientEncoder', isFlag),
  };
}

export function parseStatsReport(report: StatsReport): StatsSample {
  const paths = entriesOf(report, 'candidate-pair').filter(
    ({ nominated, state }) => nominated === true && state === 'succeeded',
  );
  const seconds = lastOf(paths, 'currentRoundTripTime', isNumber);
  const received = entriesOf(report, 'inbound-rtp');
  return {
    rtt: seconds === null ? null : Math.round(seconds * 1000),
    availableOutgoingBitrate: lastOf(paths, 'availableOutgoingBitrate', isNumber),
    packetsLost: sumOf(received, 'packetsLost'),
    packetsReceived: sumOf(received, 'packetsReceived'),
    bytesReceived: sumOf(received, 'bytesReceived'),
    ...parseInboundVideoStats(report),
    ...parseOutboundVideoStats(report),
  };
}

export const emptyStatsSample = (): StatsSample => parseStatsReport(new Map());

export type Quality = 'good' | 'ok' | 'poor';

/** Rates a connection by its round-trip time in ms and its lost packets in percent. */
export function rateQuality(rtt?: number | null, loss?: number | null): Quality {
  if (rtt == null && loss == null) return 'ok';
  const isBelow = (time: number, share: number) => (rtt ?? 0) < time && (loss ?? 0) < share;
  if (isBelow(150, 2)) return 'good';
  return isBelow(300, 5) ? 'ok' : 'poor';
}
