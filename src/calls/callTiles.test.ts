import { expect, test } from 'vitest';
import type { MediaTracks } from '../platform/capture/mediaStreams';
import { buildCallTiles } from './callTiles';
import type { CallParticipant } from './controller/types';

const camera = { id: 'camera' } as unknown as MediaTracks;
const screen = { id: 'screen' } as unknown as MediaTracks;
const ben = {
  id: 'ben',
  name: 'Ben',
  sharing: null,
  micOff: false,
  connState: 'connected',
} as CallParticipant;

test.each<[string, Partial<CallParticipant>, (MediaTracks | null)[]]>([
  ['their camera', { protocol: 5 }, [camera]],
  ['nothing while it is off', { protocol: 5, videoOff: true }, [null]],
  ['a screen apart', { protocol: 5, videoOff: true, sharing: {}, hasScreenVideo: true }, [null, screen]],
  ['no screen that has not come yet', { protocol: 5, videoOff: true, sharing: {} }, [null]],
  [
    'the screen of an older client in the camera’s place',
    { protocol: 3, videoOff: true, sharing: {} },
    [camera],
  ],
])('somebody’s tiles show %s', (_, fields, expected) => {
  const person = { ...ben, stream: camera, hasVideo: true, screenStream: screen, ...fields };
  expect(buildCallTiles([person]).map(({ stream }) => stream)).toEqual(expected);
});
