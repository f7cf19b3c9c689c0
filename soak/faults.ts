// Faults that hit all subsystems alike.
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
    // Lets the app finish what it is writing to the disk: nobody can kill it faster than that.
    await soak.pass(0);
    await device.restart();
    return 'the app starts again';
  },
  async (_device, soak) => {
    // A restart hits all devices, so it comes no more often than a fault of a single one.
    if (soak.roll(soak.devices.length) > 0) return undefined;
    await soak.restartServer();
    return 'the server starts again';
  },
];
