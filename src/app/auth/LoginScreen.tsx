import { Pressable, View } from 'react-native';
import { isDefaultServer, serverHostLabel } from '../../account/session/serverLabels';
import type { AuthSession } from '../../account/session/useAuthSession';
import { SECRET_RESET_UNCHECKED } from '../../secretchat/texts/resets';
import { HitArea } from '../../ui/controls/HitArea';
import { createStyles } from '../../ui/createStyles';
import { QrScanner } from '../../ui/device/QrScanner';
import { Icon } from '../../ui/Icon';
import { Text } from '../../ui/Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../ui/theme';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import { CentredColumn } from '../CentredColumn';
import { ResetPasswordScreen } from './ResetPasswordScreen';
import { SignUpScreen } from './SignUpScreen';
import { SecretResetBanner, useSignedOutResetCheck } from './secretResetCheck';
import { useLoginForm } from './useLoginForm';
import {
  AuthHeading,
  AuthInput,
  AuthMessage,
  AuthPrimaryButton,
  AuthSecondaryButton,
  AuthTextButton,
} from './widgets';

/** Shown while nobody is signed in. */
export function LoginScreen(session: AuthSession) {
  const { serverUrl, signOutNotice, login, leaveSignIn, signup, requestVerify, requestReset } = session;
  const { form, change, ...act } = useLoginForm(session);
  const resets = useSignedOutResetCheck(serverUrl);

  if (form.mode === 'signup') {
    return (
      <SignUpScreen
        serverUrl={serverUrl}
        signup={signup}
        requestVerify={requestVerify}
        login={login}
        leaveSignIn={leaveSignIn}
        initial={{ ...form.signUp, email: form.email }}
        onDone={({ email, ...signUp }) => act.returnWith(email, signUp)}
      />
    );
  }
  if (form.mode === 'reset') {
    return (
      <ResetPasswordScreen initialEmail={form.email} requestReset={requestReset} onDone={act.returnWith} />
    );
  }
  if (form.scanning) {
    return <QrScanner onScanned={act.redeem} onCancel={act.cancelScan} busy={form.redeeming} />;
  }

  return (
    <CentredColumn>
      <View style={styles.head}>
        <AuthHeading text="Rozerivu" style={styles.title} />
        <Text style={styles.subtitle}>Sign in with your Rozerivu account</Text>
      </View>
      {signOutNotice !== null && (
        <Text role="alert" style={styles.warning}>
          {signOutNotice}
        </Text>
      )}
      {resets.unchecked && resets.pending.length === 0 && (
        <Text style={styles.warning}>{SECRET_RESET_UNCHECKED}</Text>
      )}
      {resets.pending.map((reset) => (
        <SecretResetBanner
          key={reset.resetId}
          landsAt={reset.landsAt}
          veto={resets.vetoes.get(reset.resetId)}
          onCancel={() => resets.veto(reset)}
        />
      ))}
      {!isDefaultServer(serverUrl) && (
        <ServerBanner host={serverHostLabel(serverUrl)} onUseDefault={act.followDefaultServer} />
      )}

      <AuthPrimaryButton icon="scan" label="Scan QR to sign in" onPress={act.startScan} />
      <Text style={styles.hint}>Fastest way in — scan the code on your desktop's Settings → Devices.</Text>
      <Divider words="or use email" />

      <AuthInput
        placeholder="Email"
        aria-label="Email"
        value={form.email}
        onChangeText={(email) => change({ email })}
        autoCapitalize="none"
        autoComplete="email"
        keyboardType="email-address"
        editable={!form.signingIn}
      />
      <AuthInput
        placeholder="Password"
        aria-label="Password"
        value={form.password}
        onChangeText={(password) => change({ password })}
        autoCapitalize="none"
        autoComplete="current-password"
        secureTextEntry
        returnKeyType="go"
        onSubmitEditing={act.signIn}
        editable={!form.signingIn}
      />
      {form.error !== null && <AuthMessage tone="error" text={form.error} seq={form.errorSeq} />}
      {form.notice !== null && <AuthMessage tone="notice" text={form.notice} />}
      {form.failure === 'email-unverified' && (
        <AuthTextButton
          label={form.resending ? 'Sending…' : 'Send the verification email again'}
          busy={form.resending}
          onPress={act.resend}
        />
      )}
      <AuthPrimaryButton label="Sign in" busy={form.signingIn} onPress={act.signIn} />
      <AuthTextButton label="Forgot password?" onPress={() => act.goTo('reset')} />

      <Divider words="New here?" />
      <AuthSecondaryButton
        label="Create an account"
        hint="You need the invite code you were sent"
        onPress={() => act.goTo('signup')}
      />

      <Pressable
        role="button"
        aria-expanded={form.advanced}
        onPress={() => change({ advanced: !form.advanced })}
        style={styles.advanced}
      >
        <HitArea y={15} />
        <Text style={styles.advancedText}>Advanced</Text>
        <View style={form.advanced && styles.upsideDown}>
          <Icon name="chevronDown" size={iconSize.marker} color={colors.textFaint} />
        </View>
      </Pressable>
      {form.advanced && (
        <View style={styles.server}>
          <Text aria-hidden style={styles.caption}>
            Server address
          </Text>
          <AuthInput
            aria-label="Server address"
            placeholder={DEFAULT_SERVER_URL}
            value={form.serverField}
            onChangeText={(serverField) => change({ serverField })}
            autoCapitalize="none"
          />
          {form.serverNote !== null && (
            <Text role="status" style={styles.serverNote}>
              {form.serverNote}
            </Text>
          )}
          <Pressable role="button" onPress={act.saveServer} style={styles.save}>
            <HitArea y={6} />
            <Text style={styles.saveText}>Save server</Text>
          </Pressable>
        </View>
      )}
    </CentredColumn>
  );
}

const Divider = ({ words }: { words: string }) => (
  <View style={styles.divider}>
    <View style={styles.rule} />
    <Text style={styles.dividerText}>{words}</Text>
    <View style={styles.rule} />
  </View>
);

function ServerBanner({ host, onUseDefault }: { host: string; onUseDefault: () => void }) {
  return (
    <View style={styles.banner}>
      <Icon name="monitor" size={iconSize.md} color={colors.warning} />
      <View
        role="img"
        aria-label={`Signing in to ${host} — not the usual Rozerivu server.`}
        style={styles.bannerText}
      >
        <Text numberOfLines={3} style={styles.host}>
          {host}
        </Text>
        <Text style={styles.bannerHint}>Your sign-in goes to this server, not the usual one.</Text>
      </View>
      <Pressable
        role="button"
        aria-label="Use the default Rozerivu server"
        onPress={onUseDefault}
        style={styles.useDefault}
      >
        <Text style={styles.useDefaultText}>Use default</Text>
      </Pressable>
    </View>
  );
}

const styles = createStyles({
  head: { gap: space.xs, marginBottom: space.md },
  title: { color: colors.text, fontSize: 32, fontWeight: '700', textAlign: 'center' },
  subtitle: { color: colors.textDim, fontSize: typeScale.title, textAlign: 'center' },
  warning: { color: colors.warning, fontSize: typeScale.bodyLg, lineHeight: 20, textAlign: 'center' },
  hint: {
    // Wraps the text into two lines of similar length.
    maxWidth: 270,
    alignSelf: 'center',
    color: colors.textFaint,
    fontSize: typeScale.meta,
    lineHeight: 17,
    textAlign: 'center',
  },
  divider: { flexDirection: 'row', alignItems: 'center', gap: space.md, marginVertical: space.xs },
  rule: { flex: 1, height: 1, backgroundColor: colors.border },
  dividerText: { color: colors.textFaint, fontSize: typeScale.meta },
  banner: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingLeft: space.md,
    borderWidth: 1,
    borderColor: colors.warning,
    borderRadius: radius.sm,
  },
  bannerText: { flex: 1, minWidth: 0, gap: 2, paddingVertical: space.sm },
  host: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  bannerHint: { color: colors.textDim, fontSize: typeScale.meta, lineHeight: 16 },
  useDefault: { minHeight: touch.min, justifyContent: 'center', paddingHorizontal: space.md },
  useDefaultText: { color: colors.link, fontSize: typeScale.body, fontWeight: '700' },
  advanced: {
    flexDirection: 'row',
    alignSelf: 'center',
    alignItems: 'center',
    gap: space.xs,
    marginTop: space.md,
  },
  advancedText: { color: colors.textFaint, fontSize: typeScale.body },
  upsideDown: { transform: [{ rotate: '180deg' }] },
  server: { gap: space.sm },
  caption: { color: colors.textDim, fontSize: typeScale.body, fontWeight: '600' },
  serverNote: { color: colors.warning, fontSize: typeScale.meta, lineHeight: 17 },
  save: {
    alignSelf: 'flex-start',
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.sm,
    backgroundColor: colors.accent,
  },
  saveText: { color: colors.onAccent, fontSize: typeScale.body, fontWeight: '600' },
});
