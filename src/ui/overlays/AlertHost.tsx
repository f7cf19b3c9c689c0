import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { type AlertButton, type AlertRequest, type Dialogs, dialogs } from '../../platform/screen/dialogs';
import { useStore } from '../../state/hooks/useStore';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';
import { ModalWindow, modalWindowsOpened } from './ModalWindow';

/** Shows the requested alerts, one at a time. Rendered once in the app, beside its screens. */
export function AlertHost({ queue = dialogs }: { queue?: Dialogs }) {
  const request = useStore(queue);
  // Each window covers those opened before it, so the alert is opened anew whenever another window opens.
  const opened = useStore(modalWindowsOpened);
  return request && <AlertWindow key={`${request.id} ${opened}`} request={request} queue={queue} />;
}

function AlertWindow({ request, queue }: { request: AlertRequest; queue: Dialogs }) {
  const { id, title, message, buttons, byItself } = request;
  const dismiss = () => queue.dismiss(id);
  return (
    <ModalWindow alert readOut readFirst={byItself} label={title || message} onBack={dismiss}>
      <View style={styles.window}>
        <View aria-hidden testID="alert-backdrop" style={styles.backdrop} {...{ onClick: dismiss }} />
        <View style={styles.panel}>
          {title !== '' && (
            <Text role="heading" style={styles.title}>
              {title}
            </Text>
          )}
          {message !== '' && (
            <ScrollView style={styles.scroll}>
              <Text style={styles.message}>{message}</Text>
            </ScrollView>
          )}
          <View style={styles.buttons}>
            {buttons.map((button, i) => (
              <Pressable
                key={button.text}
                role="button"
                onPress={() => queue.press(id, i)}
                style={({ pressed }) => [styles.button, pressed && styles.buttonPressed]}
              >
                <Text style={[styles.buttonText, { color: buttonColor(button) }]}>{button.text}</Text>
              </Pressable>
            ))}
          </View>
        </View>
      </View>
    </ModalWindow>
  );
}

function buttonColor({ style }: AlertButton): string {
  if (style === 'destructive') return colors.dangerText;
  return style === 'cancel' ? colors.text : colors.accentText;
}

const styles = createStyles({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: space.xl },
  backdrop: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    backgroundColor: colors.scrimHeavy,
  },
  panel: {
    width: '100%',
    maxWidth: 400,
    maxHeight: '100%',
    gap: space.sm,
    paddingTop: 20,
    paddingBottom: space.sm,
    borderRadius: radius.md,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  title: { color: colors.text, fontSize: 17, fontWeight: '700', paddingHorizontal: 20 },
  scroll: { flexGrow: 0, flexShrink: 1, paddingHorizontal: 20 },
  message: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20 },
  buttons: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'flex-end',
    gap: space.xs,
    paddingHorizontal: space.sm,
    paddingTop: space.xs,
  },
  button: {
    minHeight: touch.min,
    paddingHorizontal: space.md,
    borderRadius: 10,
    alignItems: 'center',
    justifyContent: 'center',
  },
  buttonPressed: { backgroundColor: colors.bgInput },
  buttonText: { fontSize: typeScale.title, fontWeight: '600' },
});
