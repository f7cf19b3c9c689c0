import { Component, createRef, type ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { notePlaces } from '../../platform/input/presses';

interface MovingRowsProps {
  readonly style?: StyleProp<ViewStyle>;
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
    return null;
  }

  // React warns if this is missing beside `getSnapshotBeforeUpdate`.
  override componentDidUpdate() {}

  override render() {
    return (
      <View ref={this.root} style={this.props.style}>
        {this.props.children}
      </View>
    );
  }
}
