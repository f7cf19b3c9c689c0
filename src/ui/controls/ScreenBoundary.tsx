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

/** The way out of the screen around it, for whatever takes the place of the screen. */
export const LeaveContext = createContext<Leave | undefined>(undefined);

interface ScreenBoundaryProps {
  readonly children: ReactNode;
  /** The way out of the screen, where there is one beside trying again. */
  readonly leave?: Leave;
  /** What stands in for a sheet covers what the sheet would cover. */
  readonly over?: boolean;
}

/** A screen that fails while it is drawn costs that screen, and not the app. */
export class ScreenBoundary extends Component<ScreenBoundaryProps, { readonly failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch(error: unknown): void {
    // Its message may hold what somebody wrote.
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
