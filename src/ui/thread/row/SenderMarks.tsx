// Shows who wrote a message, or whose command a bot responds to.
import { View } from 'react-native';
import { formatInvocation } from '../../../vocabulary/chat/botCommands';
import type { CommandInteraction } from '../../../vocabulary/chat/messages';
import { marksBot, senderTag } from '../../../vocabulary/people/names';
import type { ProfileTarget } from '../../../vocabulary/people/people';
import { Avatar } from '../../controls/Avatar';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { AvatarButton } from '../../people/AvatarButton';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { ThreadAuthor } from '../threadAuthors';
import { BotChip } from './BotChip';
import { SENDER_AVATAR_SIZE } from './measures';

interface SenderAvatarProps {
  readonly author: ThreadAuthor;
  readonly userId: string;
  readonly onOpenProfile?: (profile: ProfileTarget) => void;
}

export function SenderAvatar({ author, userId, onOpenProfile }: SenderAvatarProps) {
  const { name, avatarAccent, avatarUrl, discriminator, profile } = author;
  const avatar = (
    <Avatar
      size={SENDER_AVATAR_SIZE}
      name={name}
      userId={userId}
      accent={avatarAccent}
      avatarUrl={avatarUrl}
    />
  );
  if (!profile || !onOpenProfile) return <View aria-hidden>{avatar}</View>;
  return (
    <AvatarButton
      label={name}
      tag={senderTag(discriminator)}
      size={SENDER_AVATAR_SIZE}
      onPress={() => onOpenProfile(profile)}
    >
      {avatar}
    </AvatarButton>
  );
}

/** Hidden from screen readers, which hear the author with each message. */
export const SenderLabel = ({ author }: { readonly author: ThreadAuthor }) => (
  <View aria-hidden style={styles.sender}>
    <Text numberOfLines={1} style={styles.senderName}>
      {author.name}
    </Text>
    {marksBot(author) && <BotChip />}
  </View>
);

interface CommandLineProps {
  readonly interaction: CommandInteraction;
  readonly invoker: ThreadAuthor;
}

/** The command to which a bot responds, and who used it. */
export function CommandLine({ interaction, invoker }: CommandLineProps) {
  const invocation = formatInvocation(interaction.command, interaction.options);
  return (
    <View role="img" aria-label={`${invoker.name} used ${invocation}`} style={styles.command}>
      <Icon name="slash" size={13} color={colors.textFaint} />
      <Text aria-hidden numberOfLines={1} style={styles.commandText}>
        <Text style={styles.invoker}>{invoker.name}</Text> used{' '}
        <Text style={styles.invocation}>{invocation}</Text>
      </Text>
    </View>
  );
}

const styles = createStyles({
  sender: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    maxWidth: '100%',
    marginLeft: space.xs,
    marginBottom: 2,
  },
  senderName: { flexShrink: 1, color: colors.accentText, fontSize: typeScale.meta, fontWeight: '700' },
  command: { flexDirection: 'row', alignItems: 'center', gap: space.xs, marginBottom: space.xs },
  commandText: { flexShrink: 1, color: colors.textFaint, fontSize: typeScale.meta },
  invoker: { color: colors.textDim, fontWeight: '700' },
  invocation: { color: colors.accentText },
});
