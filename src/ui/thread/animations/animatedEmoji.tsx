import { memo, useEffect, useState } from 'react';
import { View } from 'react-native';
import { reduceMotion } from '../../../platform/screen/motion';
import { createStyles } from '../../createStyles';
import { animatedEmojiStopFrame, hasAnimatedEmoji, twemojiFilename } from '../../emoji/animated';
import { useServer } from '../../serverContext';
import { Text } from '../../Text';
import { colors } from '../../theme';
import { type AnimationDocument, loadAnimEmoji } from './emojiAnimation';

interface AnimatedEmojiProps {
  /** One emoji. */
  readonly char: string;
  /** The font size. */
  readonly size: number;
  /** Doesn't play by itself yet: the message is drawn anew once it is sent, and would play again. */
  readonly waits?: boolean;
}

/** A single emoji, which is animated once if the server has an animation of it. */
export const AnimatedEmoji = memo(function AnimatedEmoji({ char, size, waits }: AnimatedEmojiProps) {
  return hasAnimatedEmoji(char) && !reduceMotion() ? (
    <Moving key={char} char={char} size={size} waits={waits} />
  ) : (
    <Glyph char={char} size={size} />
  );
});

const Glyph = ({ char, size, hidden }: AnimatedEmojiProps & { readonly hidden?: boolean }) => (
  <Text
    aria-hidden={hidden}
    style={[styles.glyph, { fontSize: size, lineHeight: 1.15 * size }, hidden && styles.hidden]}
  >
    {char}
  </Text>
);

type Player = typeof import('./AnimationPlayer').AnimationPlayer;
interface Playable {
  readonly document: AnimationDocument;
  readonly Player: Player;
}

async function loadPlayable(char: string, serverUrl: string): Promise<Playable | null> {
  const document = await loadAnimEmoji(twemojiFilename(char), serverUrl);
  return document && { document, Player: (await import('./AnimationPlayer')).AnimationPlayer };
}

function Moving({ char, size, waits = false }: AnimatedEmojiProps) {
  const { serverUrl } = useServer();
  const [playable, setPlayable] = useState<Playable | null>(null);
  const [finished, setFinished] = useState(waits);
  useEffect(() => {
    let gone = false;
    loadPlayable(char, serverUrl).then(
      (loaded) => gone || setPlayable(loaded),
      // If loading fails, the emoji stands still.
      () => {},
    );
    return () => {
      gone = true;
    };
  }, [char, serverUrl]);
  const playing = playable !== null && !finished;
  const side = Math.round(1.25 * size);
  return (
    <View
      role="img"
      aria-label={`${char} (tap to replay)`}
      style={[styles.square, { minWidth: side, minHeight: side }]}
      // Not a `Pressable`, which would keep a long press from the message around it.
      {...{ onClick: () => setFinished(false) }}
    >
      <Glyph char={char} size={size} hidden={playing} />
      {playing && (
        <View aria-hidden style={styles.player}>
          <playable.Player
            document={playable.document}
            size={side}
            stopFrame={animatedEmojiStopFrame(playable.document)}
            onFinish={() => setFinished(true)}
          />
        </View>
      )}
    </View>
  );
}

const styles = createStyles({
  glyph: { color: colors.text },
  hidden: { opacity: 0 },
  square: { alignItems: 'center', justifyContent: 'center' },
  player: { position: 'absolute', top: 0, left: 0, pointerEvents: 'none' },
});
