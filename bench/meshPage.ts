// The page in which `mesh.ts` measures: somebody joins a room where another person waits, and a bare pair of
// connections to compare with.
import { Guest } from '../src/calls/doubles/guest';
import { createFakeRooms } from '../src/media/doubles/rooms';
import { type MediaTracks, mediaStreams } from '../src/platform/capture/mediaStreams';
import { showSign, soundSign } from '../src/platform/doubles/signs';
import { connectPeer } from '../src/platform/network/webrtc';

const microphone = mediaStreams.openMicrophone();

async function firstFrame(stream: MediaTracks): Promise<void> {
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = stream as MediaStream;
  await new Promise<void>((seen) => {
    video.requestVideoFrameCallback(() => seen());
    void video.play();
  });
  video.srcObject = null;
}

const meshBench = {
  /** The time from joining until the first picture of the other person, in ms. */
  async ours(): Promise<number> {
    await microphone;
    const rooms = createFakeRooms();
    const [host, guest] = [new Guest('host', 0, rooms), new Guest('guest', 3, rooms)];
    for (const one of [host, guest]) await Promise.all([one.turn('voice', true), one.turn('camera', true)]);
    host.join();
    const begun = performance.now();
    const stream = guest.firstStream();
    guest.join();
    await firstFrame(await stream);
    const ms = performance.now() - begun;
    host.end();
    guest.end();
    return ms;
  },
  async bare(): Promise<number> {
    await microphone;
    const tracks = [soundSign(0), showSign(1), soundSign(2), showSign(3)] as const;
    const begun = performance.now();
    const [from, to] = [connectPeer([]), connectPeer([])];
    from.onIceCandidate = (candidate) => void to.addIceCandidate(candidate);
    to.onIceCandidate = (candidate) => void from.addIceCandidate(candidate);
    const stream = mediaStreams.create();
    const arrived = new Promise<void>((done) => {
      to.onTrack = ({ track }) => {
        stream.addTrack(track);
        if (track.kind === 'video') done();
      };
    });
    for (const track of tracks.slice(0, 2)) from.addTrack(track);
    for (const track of tracks.slice(2)) to.addTrack(track);
    await from.setLocalDescription();
    await to.setRemoteDescription(from.localDescription!);
    await to.setLocalDescription();
    await from.setRemoteDescription(to.localDescription!);
    await arrived;
    await firstFrame(stream);
    const ms = performance.now() - begun;
    from.close();
    to.close();
    for (const track of tracks) track.stop();
    return ms;
  },
};

export type MeshBench = typeof meshBench;
Object.assign(globalThis, { meshBench });
