import { Component, createContext, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { logFault } from '../../platform/faults';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';
import { ActionButton } from './ActionButton';
import { CentredScreen } from './CentredScreen';

export interface Leave {
  readonly label: string;
  readonly onPress: () => void;
}

/** The button that leaves the surrounding screen, for what is shown in its place when it loads or fails. */
export const LeaveContext = createContext<Leave | undefined>(undefined);

interface ScreenBoundaryProps {
  readonly children: ReactNode;
  /** The button that leaves the screen, if it can be left. */
  readonly leave?: Leave;
  /** Covers everything beneath, as the failed sheet would. */
  readonly over?: boolean;
}

/** Catches errors while a screen renders, so that the rest of the app goes on. */
export class ScreenBoundary extends Component<ScreenBoundaryProps, { readonly failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch(error: unknown): void {
    // Logs no error message: it may contain what somebody wrote.
    logFault('[screen] drawing failed', error);
  }

  override render() {
    const { children, leave, over = false } = this.props;
    if (!this.state.failed) return <LeaveContext value={leave}>{children}</LeaveContext>;
    return (
      <View role="alert" style={over ? StyleSheet.absoluteFill : styles.whole}>
        <CentredScreen>
          <Text style={styles.text}>Something here can't be shown.</Text>
          <ActionButton label="Try again" onPress={() => this.setState({ failed: false })} />
          {leave && <ActionButton tone="quiet" {...leave} />}
        </CentredScreen>
      </View>
    );
  }
}

const styles = createStyles({
  whole: { flex: 1, minHeight: 0 },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
});
