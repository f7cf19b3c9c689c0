import { expect, test } from 'vitest';
import { emptyStatsSample, parseStatsReport, rateQuality } from './stats';

const report = (...entries: object[]) =>
  new Map(entries.map((entry, at) => [String(at), entry as Record<string, unknown>]));
const pair = { type: 'candidate-pair', nominated: true, state: 'succeeded' };
const inbound = { type: 'inbound-rtp', kind: 'video' };
const outbound = { type: 'outbound-rtp', kind: 'video' };

test('a report becomes one sample, in which the last known value of a field counts', () => {
  const sample = parseStatsReport(
    report(
      { ...pair, currentRoundTripTime: 0.02, availableOutgoingBitrate: 100 },
      { ...pair, currentRoundTripTime: 0.0456 },
      { ...pair, nominated: false, currentRoundTripTime: 9 },
      { type: 'inbound-rtp', kind: 'audio', packetsLost: 1, packetsReceived: 10, bytesReceived: 100 },
      { ...inbound, packetsLost: 2, packetsReceived: 20, bytesReceived: 'many', codecId: 'in' },
      { ...inbound, powerEfficientDecoder: false },
      { ...outbound, targetBitrate: 500, qualityLimitationReason: 'cpu', codecId: 'out' },
      { ...outbound, powerEfficientEncoder: true, codecId: 7 },
      { type: 'codec', id: 'in', mimeType: 'video/VP8' },
      { type: 'codec', id: 'out', mimeType: 'H264' },
    ),
  );
  expect(sample).toEqual({
    rtt: 46,
    availableOutgoingBitrate: 100,
    packetsLost: 3,
    packetsReceived: 30,
    bytesReceived: 100,
    inboundVideoCodec: 'VP8',
    powerEfficientDecoder: false,
    targetBitrate: 500,
    qualityLimitationReason: 'cpu',
    outboundVideoCodec: 'H264',
    powerEfficientEncoder: true,
  });
});

test('missing values stay empty', () => {
  const nothing = {
    rtt: null,
    availableOutgoingBitrate: null,
    packetsLost: 0,
    packetsReceived: 0,
    bytesReceived: 0,
    inboundVideoCodec: null,
    powerEfficientDecoder: null,
    outboundVideoCodec: null,
    targetBitrate: null,
    qualityLimitationReason: null,
    powerEfficientEncoder: null,
  };
  expect(emptyStatsSample()).toEqual(nothing);
  expect(parseStatsReport(report({ ...inbound, codecId: 'gone' }, { type: 'codec' }))).toEqual(nothing);
});

test.each([
  [149, 1.9, 'good'],
  [150, 0, 'ok'],
  [undefined, null, 'ok'],
  [undefined, 10, 'poor'],
  [299, 4, 'ok'],
  [300, 0, 'poor'],
])('a round trip of %s ms with %s %% loss is %s', (rtt, loss, quality) => {
  expect(rateQuality(rtt, loss)).toBe(quality);
});
