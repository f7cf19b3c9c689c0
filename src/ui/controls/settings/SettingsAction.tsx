import { type ReactNode, useId } from 'react';
import { ActivityIndicator, Pressable } from 'react-native';
import { describedBy } from '../../browserProps';
import { Icon } from '../../Icon';
import { colors, iconSize } from '../../theme';
import { RowText, rowStyles } from './rowParts';

interface SettingsActionProps {
  label: string;
  hint?: string;
  hintLines?: number;
  /** Which of the two texts was written by the person, and so may be in any language. */
  written?: 'label' | 'hint' | undefined;
  tone?: 'danger' | 'plain' | 'accent';
  busy?: boolean;
  /** Shows an arrow, for a row that opens a page. */
  chevron?: boolean;
  trailing?: ReactNode;
  expanded?: boolean;
  disabled?: boolean;
  accessibilityLabel?: string;
  testID?: string;
  onPress: () => void;
}

function actionColor({ disabled, tone, chevron }: SettingsActionProps): string {
  if (disabled) return colors.textFaint;
  if (tone === 'danger') return colors.dangerText;
  if (tone === 'plain' || (chevron && tone !== 'accent')) return colors.text;
  return colors.accentText;
}

export function SettingsAction(props: SettingsActionProps) {
  const { label, hint, hintLines, busy = false, chevron, trailing, expanded, disabled = false } = props;
  const hintId = useId();
  return (
    <Pressable
      role="button"
      aria-label={props.accessibilityLabel ?? label}
      aria-disabled={disabled}
      aria-busy={busy}
      aria-expanded={expanded}
      {...describedBy(hint && hintId)}
      testID={props.testID}
      disabled={disabled}
      // A busy row keeps the focus and is not announced as disabled; it only ignores presses.
      onPress={busy ? undefined : props.onPress}
      style={({ pressed }) => [rowStyles.row, pressed && !disabled && !busy && rowStyles.pressed]}
    >
      <RowText
        label={label}
        hint={hint}
        hintLines={hintLines}
        hintId={hintId}
        color={actionColor(props)}
        written={props.written}
      />
      {busy ? (
        <ActivityIndicator size="small" color={colors.textFaint} />
      ) : (
        (trailing ??
        (chevron ? <Icon name="chevronRight" size={iconSize.sm} color={colors.textFaint} /> : null))
      )}
    </Pressable>
  );
}
