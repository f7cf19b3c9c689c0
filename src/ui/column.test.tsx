import { ScrollView, View } from 'react-native';
import { expect, onTestFinished, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { column } from './column';

test.each([
  [915, 915],
  [1440, 640],
])(
  'in a window of %i pixels, screens are %i wide, and can be scrolled beside that',
  async (window, width) => {
    await page.viewport(window, 600);
    onTestFinished(() => page.viewport(414, 896));
    await render(
      <View style={column.screens}>
        <View testID="bar" style={{ height: 40 }} />
        <ScrollView testID="scroller" style={column.scroller}>
          <View testID="row" style={{ height: 40 }} />
        </ScrollView>
      </View>,
    );
    const across = (name: string) => {
      const { left, right } = page.getByTestId(name).element().getBoundingClientRect();
      return [left, right];
    };
    const beside = (window - width) / 2;
    expect(across('bar')).toEqual([beside, window - beside]);
    expect(across('row')).toEqual(across('bar'));
    expect(across('scroller')).toEqual([0, window]);
  },
);
