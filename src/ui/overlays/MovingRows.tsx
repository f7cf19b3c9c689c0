import { Component, createRef, type ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { followRows, type MovedRows } from '../../platform/movedRows';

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
  private rows: MovedRows | undefined;

  override componentDidMount() {
    this.rows = followRows(this.root.current);
  }

  // The reason for a class: no hook runs before React changes the page.
  override getSnapshotBeforeUpdate() {
    this.rows?.note();
    return null;
  }

  // React warns if this is missing beside `getSnapshotBeforeUpdate`.
  override componentDidUpdate() {}

  override componentWillUnmount() {
    this.rows?.end();
  }

  override render() {
    return (
      <View ref={this.root} style={this.props.style}>
        {this.props.children}
      </View>
    );
  }
}
