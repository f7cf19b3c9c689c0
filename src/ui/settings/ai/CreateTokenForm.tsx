import { View } from 'react-native';
import {
  AI_PRESET_LABEL,
  AI_PRESETS,
  AI_TOKEN_EXPIRIES,
  type AiPreset,
  type AiTokenExpiry,
} from '../../../vocabulary/aiTexts';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { MAX_AI_TOKEN_NAME_LEN } from '../../../vocabulary/limits';
import { ActionButton } from '../../controls/ActionButton';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSegmented } from '../../controls/settings/SettingsSegmented';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';

/** The form's content, for a token that isn't created yet. */
interface TokenDraft {
  readonly name: string;
  readonly preset: AiPreset['value'];
  readonly expiry: AiTokenExpiry;
}

export const NEW_TOKEN: TokenDraft = { name: '', preset: 'messages', expiry: 'never' };

interface CreateTokenFormProps {
  readonly draft: TokenDraft;
  readonly onChange: (draft: TokenDraft) => void;
  /** The server accepts a preset, or an expiry, for a new token. */
  readonly hasPresets: boolean;
  readonly hasExpiry: boolean;
  readonly creating: boolean;
  readonly connected: boolean;
  readonly onCreate: () => void;
  /** Absent for the first token, whose form is always open. */
  readonly onCancel: (() => void) | undefined;
}

export function CreateTokenForm(props: CreateTokenFormProps) {
  const { draft, onChange, hasPresets, hasExpiry, creating, connected, onCreate, onCancel } = props;
  const canCreate = draft.name.trim() !== '' && !creating && connected;
  return (
    <View>
      <View style={styles.field}>
        <TextEntry
          aria-label="AI token name"
          placeholder="Token name, e.g. Claude Code"
          value={draft.name}
          maxLength={MAX_AI_TOKEN_NAME_LEN}
          autoFocus={onCancel !== undefined}
          returnKeyType="done"
          onChangeText={(name) => onChange({ ...draft, name })}
          onSubmitEditing={canCreate ? onCreate : undefined}
        />
      </View>
      {hasPresets && (
        <SettingsSegmented
          label={AI_PRESET_LABEL}
          options={AI_PRESETS}
          value={draft.preset}
          hint={AI_PRESETS.find(({ value }) => value === draft.preset)?.hint}
          onChange={(preset) => onChange({ ...draft, preset })}
        />
      )}
      {hasExpiry && (
        <SettingsSegmented
          label="Stops working"
          options={AI_TOKEN_EXPIRIES}
          value={draft.expiry}
          onChange={(expiry) => onChange({ ...draft, expiry })}
        />
      )}
      {!connected && draft.name.trim() !== '' && <SettingsNote>{SEND_ONCE_ONLINE}</SettingsNote>}
      <View style={styles.buttons}>
        {onCancel && <ActionButton tone="quiet" label="Cancel" onPress={onCancel} />}
        <ActionButton
          label={creating ? 'Creating…' : 'Create'}
          spoken="Create AI token"
          busy={creating}
          disabled={!canCreate}
          onPress={onCreate}
        />
      </View>
    </View>
  );
}

const styles = createStyles({
  field: { paddingHorizontal: space.lg, paddingVertical: space.sm },
  buttons: {
    flexDirection: 'row',
    justifyContent: 'flex-end',
    gap: space.sm,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
  },
});
