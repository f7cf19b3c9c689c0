// The fields, buttons and messages of the signed-out screens.
import { type ReactNode, type Ref, useEffect, useId, useRef, useState } from 'react';
import {
  ActivityIndicator,
  type Text as PlatformText,
  Pressable,
  TextInput,
  type TextInputProps,
  type TextStyle,
  View,
} from 'react-native';
import { focusView } from '../../platform/input/focus';
import { announce } from '../../platform/screen/announce';
import { describedBy } from '../../ui/browserProps';
import { createStyles } from '../../ui/createStyles';
import { Icon, type IconName } from '../../ui/Icon';
import { Text, type TextProps } from '../../ui/Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../ui/theme';

let isFirstScreen = true;

/** The heading of a screen. When one screen takes the place of another, the screen reader goes on here. */
export function AuthHeading({ text, style }: { readonly text: string; readonly style?: TextProps['style'] }) {
  const heading = useRef<PlatformText>(null);
  useEffect(() => {
    if (!isFirstScreen) focusView(heading.current);
    isFirstScreen = false;
  }, []);
  return (
    <Text ref={heading} role="heading" style={style ?? authText.heading}>
      {text}
    </Text>
  );
}

type InputProps = TextInputProps & { ref?: Ref<TextInput> };

/** A framed text field; `children` stand at its right end. */
export function AuthInput({ children, onFocus, onBlur, ...rest }: InputProps & { children?: ReactNode }) {
  const [focused, setFocused] = useState(false);
  return (
    <View style={[styles.inputRow, focused && styles.inputRowFocused]}>
      <TextInput
        autoCorrect={false}
        disableFullscreenUI
        placeholderTextColor={colors.placeholder}
        {...rest}
        onFocus={(event) => {
          setFocused(true);
          onFocus?.(event);
        }}
        onBlur={(event) => {
          setFocused(false);
          onBlur?.(event);
        }}
        style={[styles.input, rest.autoCapitalize === 'characters' && styles.capitals]}
      />
      {children}
    </View>
  );
}

type AuthFieldProps = Omit<InputProps, 'children' | 'style' | 'secureTextEntry'> & {
  label: string;
  help?: string;
  /** Shown in place of the help. */
  problem?: string | null;
  /** Hides the characters, and offers to show them. */
  secret?: boolean;
};

export function AuthField({ label, help, problem, secret = false, ...input }: AuthFieldProps) {
  const [revealed, setRevealed] = useState(false);
  const lineId = useId();
  const line = problem || help;
  useEffect(() => {
    if (problem) announce(problem);
  }, [problem]);
  return (
    <View style={styles.field}>
      <Text aria-hidden style={styles.fieldLabel}>
        {label}
      </Text>
      <AuthInput
        {...input}
        secureTextEntry={secret && !revealed}
        aria-label={label}
        accessibilityHint={line}
        {...describedBy(line && lineId)}
      >
        {secret && (
          <Pressable
            role="button"
            aria-label={revealed ? 'Hide password' : 'Show password'}
            onPress={() => setRevealed(!revealed)}
            style={styles.reveal}
          >
            <Icon name={revealed ? 'eyeOff' : 'eye'} size={iconSize.md} color={colors.textDim} />
          </Pressable>
        )}
      </AuthInput>
      {line ? (
        <Text nativeID={lineId} aria-hidden style={[styles.line, problem ? styles.problem : null]}>
          {line}
        </Text>
      ) : null}
    </View>
  );
}

interface ButtonProps {
  label: string;
  onPress: () => void;
  busy?: boolean;
  hint?: string;
}

type ButtonLook = ButtonProps & {
  look: 'primary' | 'secondary' | 'text';
  disabled?: boolean;
  icon?: IconName;
  role?: 'button' | 'link';
};

function AuthButton({
  label,
  onPress,
  busy = false,
  disabled,
  hint,
  look,
  icon,
  role = 'button',
}: ButtonLook) {
  const hintId = useId();
  const text = labelStyles[look];
  return (
    <Pressable
      role={role}
      aria-label={label}
      // Not disabled while busy: that would take the keyboard's focus away.
      aria-busy={busy}
      disabled={disabled}
      accessibilityHint={hint}
      {...describedBy(hint && hintId)}
      onPress={() => {
        if (!busy) onPress();
      }}
      style={({ pressed }) => [
        styles.button,
        styles[look],
        busy || disabled ? styles.inert : pressed && styles.pressed,
      ]}
    >
      {busy && look !== 'text' ? (
        <ActivityIndicator size="small" color={text.color} />
      ) : (
        <>
          {icon && <Icon name={icon} size={iconSize.md} color={text.color} />}
          <Text style={[styles.buttonText, text]}>{label}</Text>
        </>
      )}
      {hint !== undefined && (
        <Text nativeID={hintId} style={styles.spokenOnly}>
          {hint}
        </Text>
      )}
    </Pressable>
  );
}

export const AuthPrimaryButton = (props: ButtonProps & { disabled?: boolean; icon?: IconName }) => (
  <AuthButton look="primary" {...props} />
);

export const AuthSecondaryButton = (props: ButtonProps) => <AuthButton look="secondary" {...props} />;

export const AuthTextButton = (props: ButtonProps & { role?: 'link' }) => (
  <AuthButton look="text" {...props} />
);

interface AuthMessageProps {
  tone: 'error' | 'notice';
  text: string;
  /** A new number makes screen readers announce the same text again. */
  seq?: number;
}

export function AuthMessage({ tone, text, seq }: AuthMessageProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new number is a new message
  useEffect(() => announce(text), [text, seq]);
  return <Text style={[authText.lead, tone === 'error' && styles.messageError]}>{text}</Text>;
}

/** Styles for the text of these screens. */
export const authText = createStyles({
  heading: {
    color: colors.text,
    fontSize: 24,
    fontWeight: '700',
    textAlign: 'center',
    marginBottom: space.xs,
  },
  lead: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20, textAlign: 'center' },
});

const styles = createStyles({
  inputRow: {
    flexDirection: 'row',
    alignItems: 'center',
    backgroundColor: colors.bgInput,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.sm,
  },
  inputRowFocused: { borderColor: colors.accentText },
  input: {
    flex: 1,
    minWidth: 0,
    minHeight: touch.min,
    paddingHorizontal: space.md,
    color: colors.text,
    // Some browsers zoom into fields with smaller text.
    fontSize: typeScale.titleLg,
    // No outline: the frame shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  /** Only a style: if the text itself were changed, a keyboard still composing it would write it twice. */
  capitals: { textTransform: 'uppercase' },
  reveal: { width: touch.min, height: touch.min, alignItems: 'center', justifyContent: 'center' },
  field: { gap: 6 },
  fieldLabel: { color: colors.textDim, fontSize: typeScale.body, fontWeight: '600' },
  line: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 17 },
  problem: { color: colors.dangerText },
  button: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    paddingHorizontal: space.lg,
    borderRadius: radius.md,
  },
  primary: { backgroundColor: colors.accent },
  secondary: { borderWidth: 1, borderColor: colors.textFaint },
  text: {},
  pressed: { opacity: 0.8 },
  inert: { opacity: 0.6 },
  buttonText: { fontSize: typeScale.title, fontWeight: '600', textAlign: 'center' },
  spokenOnly: { display: 'none' },
  messageError: { color: colors.dangerText },
});

const labelStyles = {
  primary: { color: colors.onAccent },
  secondary: { color: colors.text },
  text: { color: colors.link, fontSize: typeScale.bodyLg, fontWeight: '700' },
} satisfies Record<string, TextStyle>;
