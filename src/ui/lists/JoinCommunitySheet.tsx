import { useState } from 'react';
import { StyleSheet, TextInput, View } from 'react-native';
import type { InvitePreview } from '../../vocabulary/communities';
import { extractInviteCode } from '../../vocabulary/invites';
import { useBackLayer } from '../backLayers';
import { IconButton } from '../IconButton';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';
import { InviteLookup, lookupText } from './InviteLookup';

export interface JoinCommunitySheetProps {
  /** From the invite link that opened the app. */
  readonly initialCode?: string;
  readonly autoFocus?: boolean;
  /** What the server answered, by code. */
  readonly inviteInfoByCode: ReadonlyMap<string, InvitePreview>;
  /** Forgets the answer for the code and asks anew. */
  readonly onPeek: (code: string) => void;
  readonly onJoin: (code: string) => void;
  readonly onOpenCommunity: (communityId: string) => void;
  readonly onClose: () => void;
}

/** Joins a community by an invite, which the person sees before they say yes. It stands in a keyboard overlay. */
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
    <View style={styles.sheet}>
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          Join a community
        </Text>
        <IconButton
          name="close"
          variant="plain"
          accessibilityLabel="Close join a community"
          onPress={actions.onClose}
        />
      </View>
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
    </View>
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
  const [focused, setFocused] = useState(false);
  return (
    <>
      <Text style={lookupText.note}>Enter an invite code, or paste an invite link.</Text>
      <View style={styles.entry}>
        <TextInput
          value={text}
          onChangeText={onChange}
          placeholder="AB7K2QF9 or an invite link"
          placeholderTextColor={colors.placeholder}
          aria-label="Invite code or link"
          autoCapitalize="characters"
          autoCorrect={false}
          autoFocus={autoFocus}
          enterKeyHint="go"
          onSubmitEditing={lookUp}
          blurOnSubmit={false}
          onFocus={() => setFocused(true)}
          onBlur={() => setFocused(false)}
          disableFullscreenUI
          style={[styles.input, focused && styles.inputFocused]}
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

const styles = StyleSheet.create({
  sheet: {
    width: '100%',
    maxWidth: 480,
    alignSelf: 'center',
    gap: space.md,
    padding: space.lg,
    borderRadius: 18,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bg,
  },
  header: { flexDirection: 'row', alignItems: 'center', gap: space.md, marginRight: -space.sm },
  title: { flex: 1, color: colors.text, fontSize: 17, fontWeight: '700' },
  entry: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  input: {
    flex: 1,
    minWidth: 0,
    height: touch.min,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgInput,
    color: colors.text,
    // Smaller text has some browsers zoom into the field.
    fontSize: typeScale.titleLg,
    // The frame shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  inputFocused: { borderColor: colors.accentText },
});
