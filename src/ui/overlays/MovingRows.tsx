import { Component, createRef, type ReactNode, type RefObject } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { notePlaces } from '../../platform/input/presses';
import { holdRows } from '../../platform/screen/holdRows';

interface MovingRowsProps {
  readonly style?: StyleProp<ViewStyle>;
  /** The scroller, if it should keep the rows in view where they are. */
  readonly scroller?: RefObject<unknown>;
  readonly children: ReactNode;
}

/**
 * Has to surround every list whose rows are added, removed or reordered by themselves, including the list's scroller: a
 * tap just after such a change is for the row that was there when the finger set out. `RowList` includes it.
 */
export class MovingRows extends Component<MovingRowsProps> {
  private readonly root = createRef<View>();

  // The reason for a class: no hook runs before React changes the page.
  override getSnapshotBeforeUpdate() {
    notePlaces(this.root.current);
    return holdRows(this.props.scroller?.current);
  }

  override componentDidUpdate(_props: MovingRowsProps, _state: unknown, putBack: () => void) {
    putBack();
  }

  override render() {
    return (
      <View ref={this.root} style={this.props.style}>
        {this.props.children}
      </View>
    );
  }
}
