import { useState } from 'react';
import { View } from 'react-native';
import type { InvitePreview } from '../../vocabulary/community/communities';
import { extractInviteCode } from '../../vocabulary/community/invites';
import { IconButton } from '../controls/IconButton';
import { TextEntry } from '../controls/TextEntry';
import { createStyles } from '../createStyles';
import { useBackLayer } from '../overlays/backLayers';
import { SheetCard } from '../overlays/SheetCard';
import { Text } from '../Text';
import { space, touch } from '../theme';
import { InviteLookup, lookupText } from './InviteLookup';

export interface JoinCommunitySheetProps {
  /** Code of the invite link that opened the app. */
  readonly initialCode?: string;
  readonly autoFocus?: boolean;
  /** The server's answers, by invite code. */
  readonly inviteInfoByCode: ReadonlyMap<string, InvitePreview>;
  /** Discards the answer for a code and requests a new one. */
  readonly onPeek: (code: string) => void;
  readonly onJoin: (code: string) => void;
  readonly onOpenCommunity: (communityId: string) => void;
  readonly onClose: () => void;
}

/** Joins a community by an invite code, after showing the community. Has to be rendered in a keyboard overlay. */
export function JoinCommunitySheet({
  initialCode = '',
  autoFocus = true,
  inviteInfoByCode,
  ...actions
}: JoinCommunitySheetProps) {
  const linkedCode = extractInviteCode(initialCode);
  const [typed, setTyped] = useState('');
  const [code, setCode] = useState(linkedCode);
  const canGoBack = code !== '' && linkedCode === '';
  const back = () => setCode('');
  useBackLayer(canGoBack, 'joinPreview', back);
  return (
    <SheetCard
      title="Join a community"
      close={{ spoken: 'Close join a community', onPress: actions.onClose }}
    >
      {code === '' ? (
        <CodeEntry text={typed} onChange={setTyped} autoFocus={autoFocus} onLookUp={setCode} />
      ) : (
        <InviteLookup
          code={code}
          info={inviteInfoByCode.get(code)}
          onBack={canGoBack ? back : undefined}
          {...actions}
        />
      )}
    </SheetCard>
  );
}

interface CodeEntryProps {
  readonly text: string;
  readonly onChange: (text: string) => void;
  readonly autoFocus: boolean;
  readonly onLookUp: (code: string) => void;
}

function CodeEntry({ text, onChange, autoFocus, onLookUp }: CodeEntryProps) {
  const code = extractInviteCode(text);
  const lookUp = () => onLookUp(code);
  return (
    <>
      <Text style={lookupText.note}>Enter an invite code, or paste an invite link.</Text>
      <View style={styles.entry}>
        <TextEntry
          value={text}
          onChangeText={onChange}
          placeholder="AB7K2QF9 or an invite link"
          aria-label="Invite code or link"
          autoCapitalize="characters"
          autoCorrect={false}
          autoFocus={autoFocus}
          enterKeyHint="go"
          onSubmitEditing={lookUp}
          blurOnSubmit={false}
          style={styles.input}
        />
        <IconButton
          name="check"
          variant="accent"
          size={touch.min}
          accessibilityLabel="Look up invite"
          disabled={code === ''}
          onPress={lookUp}
        />
      </View>
    </>
  );
}

const styles = createStyles({
  entry: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  input: { flex: 1 },
});
