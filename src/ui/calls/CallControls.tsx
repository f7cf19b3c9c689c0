import { Pressable, View } from 'react-native';
import type { AudioSession, MobileCall } from '../../calls/controller/types';
import { createStyles } from '../createStyles';
import { Icon, type IconName } from '../Icon';
import { NewlyShown } from '../overlays/NewlyShown';
import { colors, space } from '../theme';

const SIDE = 62;

interface CallControlsProps {
  readonly call: MobileCall;
  readonly audio: AudioSession;
  readonly vertical?: boolean;
  /**
   * Lets the controls float over a full-screen video, at this distance from the lower edge. Presses beside the buttons
   * go to the video.
   */
  readonly floatsAt?: number;
}

/**
 * The buttons of a call. When they appear, they ignore presses for a moment: those were meant for what was there
 * before.
 */
export function CallControls({ call, audio, vertical = false, floatsAt }: CallControlsProps) {
  const { micOn, isCameraWanted } = call;
  const floats = floatsAt !== undefined;
  return (
    <NewlyShown question style={[styles.place, floats && [styles.floating, { bottom: floatsAt }]]}>
      <View style={[styles.controls, vertical && styles.vertical, floats && styles.passing]}>
        <CallControl
          vertical={vertical}
          icon={micOn ? 'mic' : 'micOff'}
          label={micOn ? 'Mute' : 'Unmute'}
          engaged={!micOn}
          onPress={call.toggleMic}
        />
        <CallControl
          vertical={vertical}
          icon={isCameraWanted ? 'video' : 'videoOff'}
          label={isCameraWanted ? 'Turn the camera off' : 'Turn the camera on'}
          engaged={isCameraWanted}
          onPress={call.toggleCamera}
        />
        {audio.canChoose && (
          <CallControl
            vertical={vertical}
            icon={audio.speakerOn ? 'volume' : 'headset'}
            label={audio.speakerOn ? 'Turn the speaker off' : 'Turn the speaker on'}
            engaged={audio.speakerOn}
            onPress={audio.toggleSpeaker}
          />
        )}
        <CallControl vertical={vertical} icon="hangup" label="Hang up" danger onPress={call.leave} />
      </View>
    </NewlyShown>
  );
}

interface CallControlProps {
  readonly icon: IconName;
  readonly vertical: boolean;
  readonly label: string;
  readonly engaged?: boolean;
  readonly danger?: boolean;
  readonly onPress: () => void;
}

const CallControl = ({
  icon,
  vertical,
  label,
  engaged = false,
  danger = false,
  onPress,
}: CallControlProps) => (
  <Pressable
    role="button"
    aria-label={label}
    onPress={onPress}
    style={({ pressed }) => [
      styles.control,
      vertical ? styles.inColumn : styles.inRow,
      engaged && styles.engaged,
      danger && styles.danger,
      pressed && styles.pressed,
    ]}
  >
    <Icon name={icon} size={26} color={engaged ? colors.bg : danger ? colors.onAccent : colors.text} />
  </Pressable>
);

const styles = createStyles({
  place: { alignItems: 'center', justifyContent: 'center' },
  floating: { position: 'absolute', left: 0, right: 0, pointerEvents: 'box-none' },
  passing: { pointerEvents: 'box-none' },
  controls: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    maxWidth: '100%',
    maxHeight: '100%',
    gap: 20,
    padding: space.md,
  },
  vertical: { flexDirection: 'column', gap: space.md },
  control: {
    // Buttons shrink where they don't all fit.
    flexShrink: 1,
    aspectRatio: 1,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: SIDE / 2,
    backgroundColor: colors.bgElevated,
  },
  inRow: { width: SIDE },
  inColumn: { height: SIDE },
  engaged: { backgroundColor: colors.text },
  danger: { backgroundColor: colors.danger },
  pressed: { opacity: 0.7 },
});
