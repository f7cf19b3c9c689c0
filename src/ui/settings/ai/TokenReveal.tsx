import { useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import type { AiTokenReveal } from '../../../gateway/ai/records';
import { clipboard } from '../../../platform/input/clipboard';
import { focusView } from '../../../platform/input/focus';
import { announce } from '../../../platform/screen/announce';
import { type AiMcpScope, aiMcpAddCommand, aiMcpScopeHint } from '../../../vocabulary/aiTexts';
import { httpBase } from '../../../vocabulary/server';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, MONOSPACE, radius, space, typeScale } from '../../theme';

interface TokenRevealProps {
  readonly reveal: AiTokenReveal;
  readonly serverUrl: string;
  /** "Done" leads on to the token's limits, which are still to be chosen. */
  readonly opensSettings: boolean;
  readonly onDone: () => void;
}

/** Shows a new token's secret, the only time that anybody can read it. */
export function TokenReveal({ reveal, serverUrl, opensSettings, onDone }: TokenRevealProps) {
  const { token, secret } = reveal;
  const [scope, setScope] = useState<AiMcpScope>('user');
  const [copied, setCopied] = useState<string | null>(null);
  const title = useRef<View>(null);
  // The form that had the focus is gone; move the focus here.
  useEffect(() => focusView(title.current), []);
  const mcpAddress = `${httpBase(serverUrl)}/mcp`;
  const command = aiMcpAddCommand(mcpAddress, secret, scope);

  const copy = async (text: string) => {
    try {
      await clipboard.setText(text, { sensitive: true });
      setCopied(text);
      announce('Copied');
    } catch {
      setCopied(null);
    }
  };
  const copyRow = (label: string, text: string, hint = '') => (
    <SettingsAction label={copied === text ? 'Copied' : label} hint={hint} onPress={() => void copy(text)} />
  );
  return (
    <View>
      <View ref={title} style={styles.title}>
        <Text role="heading" style={styles.name}>
          “{token.name}” is ready
        </Text>
      </View>
      <View style={styles.box}>
        <Text selectable testID="ai-secret" style={styles.secret}>
          {secret}
        </Text>
      </View>
      <SettingsNote>
        Copy it now — this is the only time it’s shown. Anyone holding it can message your friends as you
        (with the AI tag), so keep it like a password.
      </SettingsNote>
      {copyRow('Copy token', secret)}
      {command !== '' && (
        <>
          <SettingsToggle
            label="Use it in every folder"
            hint={aiMcpScopeHint(scope)}
            value={scope === 'user'}
            onChange={(everywhere) => setScope(everywhere ? 'user' : 'local')}
          />
          {copyRow('Copy the Claude Code command', command, `Server ${mcpAddress}`)}
        </>
      )}
      <SettingsAction
        label="Done"
        hint={opensSettings ? 'Then choose what it may see and do.' : ''}
        onPress={onDone}
      />
    </View>
  );
}

const styles = createStyles({
  title: { paddingHorizontal: space.lg, paddingTop: space.md, outlineStyle: 'solid', outlineWidth: 0 },
  name: { color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  box: {
    marginHorizontal: space.lg,
    marginTop: space.sm,
    padding: space.md,
    borderRadius: radius.sm,
    backgroundColor: colors.bgSunken,
  },
  secret: { color: colors.text, fontFamily: MONOSPACE, fontSize: typeScale.body, lineHeight: 18 },
});
