import { memo } from 'react';

import { type IconName, lineIcons, solidIcons } from './iconPaths';
import { Path, Svg } from './svg';
import { colors } from './theme';

export type { IconName } from './iconPaths';

interface IconProps {
  name: IconName;
  size?: number;
  color?: string;
  /** Draws the solid form, if the icon has one. */
  filled?: boolean;
  /** In units of the 24 by 24 drawing, so it scales with the icon. */
  strokeWidth?: number;
}

/** Only a drawing: the control around it handles presses and has the label for screen readers. */
export const Icon = memo(function Icon({
  name,
  size = 24,
  color = colors.text,
  filled = false,
  strokeWidth = 1.8,
}: IconProps) {
  const { stroke, fill } = (filled ? solidIcons[name] : undefined) ?? lineIcons[name];
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24">
      {stroke !== undefined && (
        <Path
          d={stroke}
          fill="none"
          stroke={color}
          strokeWidth={strokeWidth}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      )}
      {fill !== undefined && <Path d={fill} fill={color} stroke="none" />}
    </Svg>
  );
});
