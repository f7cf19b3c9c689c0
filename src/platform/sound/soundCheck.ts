// A few seconds of sound, recorded and heard again, to see whether the device can do either.

interface Recorded {
  readonly sound: Blob;
  readonly durationMs: number;
}

interface Played {
  /** How far it came, and how long the whole is, in seconds. */
  readonly position: number;
  readonly duration: number;
}

interface SoundCheck {
  record(ms: number): Promise<Recorded>;
  play(sound: Blob, ms: number): Promise<Played>;
}

const after = (ms: number) => new Promise((over) => setTimeout(over, ms));

/** The length of the sound, found by decoding it: a recording that a browser has just made doesn't say it. */
async function durationOf(sound: Blob): Promise<number> {
  const context = new AudioContext();
  try {
    return (await context.decodeAudioData(await sound.arrayBuffer())).duration;
  } finally {
    await context.close();
  }
}

export const soundCheck: SoundCheck = {
  async record(ms) {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    try {
      const recorder = new MediaRecorder(stream);
      const whole = new Promise<Blob>((done, fail) => {
        recorder.ondataavailable = ({ data }) => done(data);
        recorder.onerror = () => fail(new Error('the microphone stopped recording'));
      });
      const startedAt = performance.now();
      recorder.start();
      await after(ms);
      const durationMs = Math.round(performance.now() - startedAt);
      if (recorder.state !== 'inactive') recorder.stop();
      return { sound: await whole, durationMs };
    } finally {
      for (const track of stream.getTracks()) track.stop();
    }
  },
  async play(sound, ms) {
    const duration = await durationOf(sound);
    const address = URL.createObjectURL(sound);
    const player = new Audio(address);
    try {
      await player.play();
      await after(ms);
      return { position: player.currentTime, duration };
    } finally {
      player.pause();
      URL.revokeObjectURL(address);
    }
  },
};
