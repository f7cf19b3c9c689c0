import { StyleSheet } from 'react-native';

const ready = new WeakSet<object>();

/**
 * Styles that the toolkit makes ready when a screen first shows them. Made ready all at once, as the toolkit would,
 * those of screens that nobody opens took a good part of the app's start.
 */
export const createStyles: typeof StyleSheet.create = (styles) =>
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
