import { expect, test } from 'vitest';
import { enableOpusStereo, midsInOrder } from './sdp';

const description = (...lines: string[]) => `${['v=0', ...lines].join('\r\n')}\r\n`;

test.each([
  [
    'minptime=10;useinbandfec=1',
    'minptime=10;useinbandfec=1;stereo=1;sprop-stereo=1;maxaveragebitrate=128000',
  ],
  ['minptime=10;sprop-stereo=0;stereo=0', 'minptime=10;sprop-stereo=1;stereo=1;maxaveragebitrate=128000'],
  ['maxaveragebitrate=9; stereo=0', 'maxaveragebitrate=128000; stereo=1;sprop-stereo=1'],
])('sound described as %s is asked for in stereo', (given, wanted) => {
  const lines = (parameters: string) =>
    description(
      'm=audio 9 UDP/TLS/RTP/SAVPF 111 63',
      'a=rtpmap:111 opus/48000/2',
      `a=fmtp:111 ${parameters}`,
      'a=rtpmap:63 red/48000/2',
      'a=fmtp:63 111/111',
      'm=audio 9 UDP/TLS/RTP/SAVPF 112',
      'a=rtpmap:112 OPUS/48000',
      `a=fmtp:112 ${parameters}`,
    );
  expect(enableOpusStereo(lines(given))).toBe(lines(wanted));
});

test('a description without opus stays as it is', () => {
  const other = description('m=audio 9 UDP/TLS/RTP/SAVPF 0', 'a=rtpmap:0 PCMU/8000', 'a=fmtp:0 x=1');
  expect(enableOpusStereo(other)).toBe(other);
});

test('the lines of each medium are found in their order', () => {
  const media = ['audio 0', 'video 1', 'video 2', 'audio 3', 'application 4'].flatMap((medium) => {
    const [kind, mid] = medium.split(' ');
    return [`m=${kind} 9 UDP/TLS`, `a=mid:${mid}`];
  });
  const sdp = description('a=mid:of no medium', ...media);
  expect([midsInOrder(sdp, 'audio'), midsInOrder(sdp, 'video')]).toEqual([
    ['0', '3'],
    ['1', '2'],
  ]);
  expect(midsInOrder('', 'audio')).toEqual([]);
});
