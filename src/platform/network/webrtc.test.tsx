import { afterEach, expect, test, vi } from 'vitest';
import { mediaStreams } from '../capture/mediaStreams';
import { connectPeer, type DataChannel, type PeerConnection, type RemoteTrack, videoCodecs } from './webrtc';

const open: { close(): void }[] = [];
afterEach(() => {
  for (const one of open.splice(0)) one.close();
});

/** Two connections that reach one another, and renegotiate when the first asks for it. */
function pair(): [PeerConnection, PeerConnection] {
  const [caller, callee] = [connectPeer([]), connectPeer([])];
  open.push(caller, callee);
  caller.onIceCandidate = (candidate) => void callee.addIceCandidate(candidate);
  callee.onIceCandidate = (candidate) => void caller.addIceCandidate(candidate);
  caller.onNegotiationNeeded = async () => {
    await caller.setLocalDescription();
    await callee.setRemoteDescription(JSON.parse(JSON.stringify(caller.localDescription)));
    await callee.setLocalDescription(await callee.createAnswer());
    await caller.setRemoteDescription(callee.localDescription!);
  };
  return [caller, callee];
}

test('one address that the browser refuses leaves the others in use', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const relay = { urls: 'turn:127.0.0.1:9', username: 'a', credential: 'b' };
  const connection = connectPeer([{ urls: 'turn:without.password' }, relay]);
  open.push(connection);
  const configure = vi.spyOn(RTCPeerConnection.prototype, 'setConfiguration');
  connection.setIceServers([{ ...relay, urls: ['stun:127.0.0.1?transport=udp', relay.urls] }, { urls: [] }]);
  expect(configure.mock.lastCall).toEqual([{ iceServers: [relay] }]);
  expect(configure.mock.results.map(({ type }) => type)).toEqual(['throw', 'return']);
});

test('a data channel carries texts and bytes, and says when its buffer has run down', async () => {
  const [caller, callee] = pair();
  const heard: (string | Uint8Array)[] = [];
  let answering: DataChannel | undefined;
  callee.onDataChannel = (channel) => {
    answering = channel;
    channel.onMessage = (data) => heard.push(data);
  };
  const channel = caller.createDataChannel('file', { ordered: true });
  expect(() => channel.send('too early')).toThrow();
  await new Promise<void>((opened) => {
    channel.onOpen = opened;
  });
  channel.bufferedAmountLowThreshold = 50_000;
  const low = new Promise<void>((ran) => {
    channel.onBufferedAmountLow = ran;
  });
  channel.send('hello');
  for (let i = 0; i < 10; i++) channel.send(new Uint8Array(20_000).fill(i));
  expect(channel.bufferedAmount).toBeGreaterThan(50_000);
  await low;
  await expect.poll(() => heard.length).toBe(11);
  expect([heard[0], heard[10]]).toEqual(['hello', new Uint8Array(20_000).fill(9)]);
  expect([answering!.label, caller.connectionState]).toEqual(['file', 'connected']);

  const closed = new Promise<void>((end) => {
    answering!.onClose = end;
  });
  caller.close();
  await closed;
});

test('camera and microphone arrive at the other end as pictures and sound', async () => {
  const [caller, callee] = pair();
  const arrived: RemoteTrack[] = [];
  callee.onTrack = (remote) => arrived.push(remote);
  const microphone = await mediaStreams.openMicrophone();
  const camera = await mediaStreams.openCamera({ width: { ideal: 320 } });
  for (const track of [...microphone.getTracks(), ...camera.getTracks()]) {
    open.push({ close: () => track.stop() });
    caller.addTrack(track, microphone);
  }
  await expect.poll(() => arrived.map(({ track }) => track.kind)).toEqual(['audio', 'video']);
  open.push({ close: mediaStreams.playAudio(arrived[0]!.track) });
  const received = async () => {
    const stats = await arrived[1]!.transceiver.receiver.getStats();
    return [...stats.values()].some(
      ({ type, bytesReceived }) => type === 'inbound-rtp' && Number(bytesReceived) > 0,
    );
  };
  await expect.poll(received).toBe(true);
  expect(videoCodecs.ofReceiver()).not.toEqual([]);
});

test('calls that are pending when a connection closes are rejected', async () => {
  const [caller] = pair();
  caller.addTransceiver('video', { direction: 'sendrecv' });
  const steps = [caller.createOffer(), caller.setLocalDescription(), caller.whileOpen(new Promise(() => {}))];
  caller.close();
  const ends = await Promise.allSettled(steps);
  expect(ends.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
});
