// What goes wrong for every subsystem alike.
import type { Fault } from './soak';

export const faults: readonly Fault[] = [
  ({ line }) => {
    line.cut();
    return 'the line breaks';
  },
  ({ line }, { roll }) => {
    line.cutAfter('up', roll(400));
    return 'the line breaks within a frame to the server';
  },
  ({ line }, { roll }) => {
    line.cutAfter('down', roll(2000));
    return 'the line breaks within a frame from the server';
  },
  ({ line }) => {
    line.still('up', 'down');
    return 'the line goes silent';
  },
  ({ line }) => {
    line.still('down');
    return 'the answers get lost';
  },
  ({ line }) => {
    line.release();
    return 'what was held back arrives';
  },
  async (device, soak) => {
    // What is written takes a moment to the disk, and nobody can kill the app faster than that.
    await soak.pass(0);
    await device.restart();
    return 'the app starts again';
  },
  async (_device, soak) => {
    // As often as one of the devices' own troubles, though it hits all of them.
    if (soak.roll(soak.devices.length) > 0) return undefined;
    await soak.restartServer();
    return 'the server starts again';
  },
];
