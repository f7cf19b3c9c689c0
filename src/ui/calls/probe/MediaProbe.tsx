import { useRef, useState } from 'react';
import { View } from 'react-native';
import { log } from '../../../platform/log';
import { permissions } from '../../../platform/permissions';
import { soundCheck } from '../../../platform/sound/soundCheck';
import { copyPicked, pickers } from '../../../platform/storage/pickers';
import { useMounted } from '../../../state/hooks/useMounted';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, MONOSPACE, space, typeScale } from '../../theme';
import { CheckedVideo, type CheckedVideoHandle } from './CheckedVideo';

const RECORD_MS = 3000;
const LISTEN_MS = 2000;

interface CheckState {
  readonly status: 'idle' | 'running' | 'done' | 'error';
  readonly text: string | null;
}

const IDLE: CheckState = { status: 'idle', text: null };

interface Findings {
  readonly passed: boolean;
  readonly text: string;
}

/** Runs one check at a time and keeps its result. */
function useCheck(name: string) {
  const [state, setState] = useState(IDLE);
  const isMounted = useMounted();
  const say = (text: string) => setState({ status: 'running', text });
  const run = async (check: () => Promise<Findings | null>) => {
    if (state.status === 'running') return;
    setState({ status: 'running', text: null });
    const found = await check().catch((error: unknown) => ({ passed: false, text: `${error}` }));
    const text = found && `[${name}] ${found.passed ? 'OK' : 'FAILED'}: ${found.text}`;
    if (text) log.info(text);
    if (isMounted.current) setState(found ? { status: found.passed ? 'done' : 'error', text } : IDLE);
  };
  return { ...state, isMounted, say, run };
}

/** Checks whether this device can record and play sound and play video, apart from any call. */
export const MediaProbe = ({ inCall }: { readonly inCall: boolean }) => (
  <View style={styles.checks}>
    <SoundCheck inCall={inCall} />
    <VideoCheck />
  </View>
);

function SoundCheck({ inCall }: { readonly inCall: boolean }) {
  const { status, text, isMounted, say, run } = useCheck('audio-probe');
  const check = async (): Promise<Findings> => {
    say('recording 3 s…');
    if ((await permissions.request('RECORD_AUDIO')) !== 'granted') {
      throw new Error('microphone permission denied');
    }
    const { sound, durationMs } = await soundCheck.record(RECORD_MS);
    if (sound.size === 0) throw new Error('empty recording ()');
    if (!isMounted.current) throw new Error('screen closed');
    say('playing it back…');
    const { position, duration } = await soundCheck.play(sound, LISTEN_MS);
    return {
      passed: position > 0,
      text: `recorded ${durationMs} ms, ${sound.size} bytes; played back ${position.toFixed(2)} s of ${duration.toFixed(2)} s`,
    };
  };
  const running = status === 'running';
  const idleLabel = inCall ? 'Record, then play back (not during a call)' : 'Record, then play back';
  return (
    <>
      <ActionButton
        tone="plain"
        label={running && !inCall ? 'recording / playing…' : idleLabel}
        busy={running}
        disabled={running || inCall}
        onPress={() => void run(check)}
      />
      <ResultLine status={status} text={text} />
    </>
  );
}

function VideoCheck() {
  const { status, text, run } = useCheck('video-probe');
  const [file, setFile] = useState<Blob | null>(null);
  const player = useRef<CheckedVideoHandle>(null);
  const check = async (): Promise<Findings | null> => {
    const [picked] = await pickers.pick({ what: 'videos', multiple: false });
    setFile(picked ? await copyPicked(picked) : null);
    if (!picked) return null;
    // Waits until `CheckedVideo` has been drawn.
    await new Promise((done) => setTimeout(done));
    if (!player.current) throw new Error('screen closed');
    const { status: state, position, width, height } = await player.current.check();
    const track = width > 0 ? `${width}x${height}` : 'none';
    return {
      passed: position > 0 && width > 0,
      text: `${picked.name}: status ${state}, played ${position.toFixed(2)} s, track ${track}`,
    };
  };
  const running = status === 'running';
  return (
    <>
      <ActionButton
        tone="plain"
        label={running ? 'playing…' : 'Play a video file'}
        busy={running}
        onPress={() => void run(check)}
      />
      {file && <CheckedVideo ref={player} file={file} />}
      <ResultLine status={status} text={text} />
    </>
  );
}

const ResultLine = ({ status, text }: CheckState) => (
  <View aria-live="polite">
    {text !== null && (
      <Text style={[styles.result, status === 'done' && styles.good, status === 'error' && styles.bad]}>
        {text}
      </Text>
    )}
  </View>
);

const styles = createStyles({
  checks: { alignItems: 'center', gap: space.sm },
  result: { color: colors.textDim, fontFamily: MONOSPACE, fontSize: typeScale.micro, textAlign: 'center' },
  good: { color: '#4ade80' },
  bad: { color: '#f87171' },
});
