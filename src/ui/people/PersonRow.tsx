import type { ReactNode } from 'react';
import { View } from 'react-native';
import type { PresenceStatus, RequestEntry } from '../../vocabulary/people/people';
import { Avatar } from '../controls/Avatar';
import { ListRow, type RowPress } from '../controls/ListRow';
import { createStyles } from '../createStyles';
import { Text, WrittenText } from '../Text';
import { colors, typeScale } from '../theme';
import { AvatarButton } from './AvatarButton';

const PICTURE = 44;

interface PersonRowProps {
  readonly person: RequestEntry;
  /** Shows the presence dot if given. */
  readonly status?: PresenceStatus;
  readonly sub?: string;
  /** Shown instead of `sub`: the person's handle, whose number is never cut off. */
  readonly handle?: string;
  readonly press?: RowPress;
  readonly onOpenProfile: () => void;
  /** Shown after the text. The row's label for screen readers includes it. */
  readonly mark?: ReactNode;
  /** Buttons at the right. */
  readonly children?: ReactNode;
}

export const PersonRow = ({
  person,
  status,
  sub,
  handle,
  press,
  onOpenProfile,
  mark,
  children,
}: PersonRowProps) => (
  <ListRow
    press={press}
    picture={
      <PersonPicture
        person={person}
        status={status}
        onPress={onOpenProfile}
        onLongPress={press?.onLongPress}
      />
    }
    action={children}
  >
    <View style={styles.texts}>
      <Text numberOfLines={1} style={styles.name}>
        {person.displayName}
      </Text>
      {handle !== undefined && <HandleLine handle={handle} />}
      {sub ? (
        <WrittenText numberOfLines={1} style={styles.sub}>
          {sub}
        </WrittenText>
      ) : null}
    </View>
    {mark}
  </ListRow>
);

/** A long name is cut off rather than the number, which tells people of the same name apart. */
function HandleLine({ handle }: { readonly handle: string }) {
  const end = handle.lastIndexOf('#');
  return (
    <View style={styles.handle}>
      <Text numberOfLines={1} style={[styles.sub, styles.handleName]}>
        {handle.slice(0, end)}
      </Text>
      <Text style={styles.sub}>{handle.slice(end)}</Text>
    </View>
  );
}

interface PersonPictureProps extends Pick<PersonRowProps, 'person' | 'status'> {
  /** The status in words, unless the row says it. */
  readonly presence?: string;
  readonly onPress: () => void;
  readonly onLongPress?: () => void;
}

/** The picture at the left of a row. Opens the profile. */
export const PersonPicture = ({ person, status, presence, onPress, onLongPress }: PersonPictureProps) => (
  <AvatarButton
    label={person.displayName}
    presence={presence}
    size={PICTURE}
    onPress={onPress}
    onLongPress={onLongPress}
  >
    <Avatar
      size={PICTURE}
      userId={person.userId}
      name={person.displayName}
      accent={person.avatarAccent}
      avatarUrl={person.avatarUrl}
      status={status}
    />
  </AvatarButton>
);

const styles = createStyles({
  texts: { flex: 1, minWidth: 64, gap: 2 },
  name: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '600' },
  handle: { flexDirection: 'row' },
  handleName: { flexShrink: 1 },
  sub: { color: colors.textDim, fontSize: typeScale.body },
});
