import { type ImageStyle, StyleSheet, type TextStyle, type ViewStyle } from 'react-native';

type Styles = Record<string, ViewStyle | TextStyle | ImageStyle>;

const ready = new WeakSet<object>();

/**
 * Registers each style with react-native-web when it is first used. Registering all of them on load, as
 * `StyleSheet.create` does, took a good part of the app's start for screens that nobody opened.
 */
export const createStyles = <T extends Styles>(styles: T & Styles): T =>
  new Proxy(styles, {
    get(all, name) {
      const style: unknown = Reflect.get(all, name);
      if (typeof style === 'object' && style !== null && !ready.has(style)) {
        ready.add(style);
        StyleSheet.create({ [name]: style });
      }
      return style;
    },
  });
