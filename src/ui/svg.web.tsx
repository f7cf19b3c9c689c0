import type { ReactNode } from 'react';

// Draws vectors with the browser's own SVG. Names and props are those of react-native-svg, which a native host uses
// instead of this file.

interface SvgProps {
  width: number;
  height: number;
  viewBox: string;
  children: ReactNode;
}

const still = { display: 'block', flexShrink: 0, pointerEvents: 'none' } as const;

export function Svg({ width, height, viewBox, children }: SvgProps) {
  return (
    <svg width={width} height={height} viewBox={viewBox} style={still} aria-hidden focusable={false}>
      {children}
    </svg>
  );
}

interface PathProps {
  d: string;
  fill: string;
  stroke: string;
  strokeWidth?: number;
  strokeLinecap?: 'round';
  strokeLinejoin?: 'round';
}

export function Path(props: PathProps) {
  return <path {...props} />;
}
