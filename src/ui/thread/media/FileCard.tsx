import type { ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { formatBytes } from '../../../vocabulary/bytes';
import type { Attachment } from '../../../vocabulary/files/media';
import { safeFileName } from '../../../vocabulary/files/mediaFiles';
import { FILE_CARD_COPY, UNKNOWN_ATTACHMENT_COPY } from '../../../vocabulary/files/mediaTexts';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import type { ThreadMessage } from '../conversation';
import { FileHead, fileButtons, ProgressTrack } from './filePieces';
import { useMediaName } from './useMedia';
import { useMediaFile } from './useMediaFile';

/** A file of a message. */
export function FileCard({ attachment, message }: { attachment: Attachment; message: ThreadMessage }) {
  const file = useMediaFile(attachment, message.fromUserId);
  const { state, percent, note } = file;
  const { status, action } = FILE_CARD_COPY[state];
  const name = safeFileName(useMediaName(attachment));
  const isFailed = ['failed', 'disk-full', 'key-unavailable'].includes(state);
  const isGone = state === 'expired' || state === 'deleted' || state === 'not-allowed';
  const now = action === 'cancel' ? `${status} ${percent}%` : status;
  const button = (label: string, onPress: () => void, primary = false) => (
    <ActionButton
      tone={primary ? 'accent' : 'plain'}
      onBubble
      small
      label={label}
      spoken={`${label} ${name}`}
      testID={label === 'Save to…' ? 'media-file-save' : `media-file-${label.toLowerCase()}`}
      onPress={onPress}
    />
  );
  return (
    <Card testID="media-file-card" style={isGone && styles.gone}>
      <FileHead
        icon={isFailed ? 'close' : 'file'}
        iconColor={isFailed ? colors.dangerText : undefined}
        name={name}
        status={`${formatBytes(attachment.bytes)} · ${now}`}
        statusStyle={isFailed ? styles.failed : styles.status}
      />
      {(action || state === 'ready') && (
        <View style={fileButtons}>
          {action === 'download' && button('Download', file.download, true)}
          {action === 'retry' && button('Try again', file.download)}
          {action === 'cancel' && <NewlyShown question>{button('Cancel', file.cancel)}</NewlyShown>}
          {action === 'cancel' && <ProgressTrack label={`Downloading ${name}`} fraction={percent / 100} />}
          {state === 'ready' && button('Open', () => void file.open(), true)}
          {state === 'ready' && button('Save to…', () => void file.save())}
        </View>
      )}
      <FileNote text={note} />
    </Card>
  );
}

/** A file that is being uploaded. Its card is already as large as it will be. */
export const UploadingFile = ({ name, bytes }: { readonly name: string; readonly bytes: number }) => (
  <Card>
    <FileHead
      icon="file"
      name={safeFileName(name)}
      status={`${formatBytes(bytes)} · ${FILE_CARD_COPY.ready.status}`}
      statusStyle={styles.status}
    />
    <View aria-hidden style={fileButtons}>
      <ActionButton onBubble small disabled label="Open" />
      <ActionButton onBubble small disabled tone="plain" label="Save to…" />
    </View>
  </Card>
);

/** An attachment of a kind that only newer versions of the app can show. */
export const UnknownCard = ({ name }: { readonly name: string }) => (
  <Card testID="media-unknown-card" style={styles.gone}>
    <FileHead
      icon="download"
      name={name ? safeFileName(name) : 'Attachment'}
      status={UNKNOWN_ATTACHMENT_COPY.title}
      statusStyle={styles.status}
    />
  </Card>
);

/** The result of the person's last action on a file. */
export const FileNote = ({ text }: { readonly text: string | null }) =>
  text !== null && (
    <Text role="status" numberOfLines={2} style={styles.note}>
      {text}
    </Text>
  );

interface CardProps {
  readonly testID?: string;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

export const Card = ({ testID, style, children }: CardProps) => (
  <View testID={testID} style={[styles.card, style]}>
    {children}
  </View>
);

const styles = createStyles({
  // Dark enough for its texts on the coloured bubble of an own message, too.
  card: { gap: 10, padding: 10, borderRadius: radius.sm, backgroundColor: 'rgba(0,0,0,0.28)' },
  gone: { opacity: 0.8 },
  status: { color: 'rgba(255,255,255,0.75)' },
  failed: { color: colors.dangerText },
  note: { paddingTop: space.xs, color: 'rgba(255,255,255,0.85)', fontSize: typeScale.meta, lineHeight: 16 },
});
