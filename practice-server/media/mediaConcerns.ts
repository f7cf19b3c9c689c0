import type { Concern } from '../concern';
import { avatars } from './avatars';
import { channelEpochs } from './channelEpochs';
import { communityIcons } from './communityIcons';
import { deviceKeys } from './deviceKeys';
import { directItems } from './directItems';
import { downloads } from './downloads';
import { emojiAnimations } from './emojiAnimations';
import { facePictures } from './facePictures';
import { fileRelay } from './fileRelay';
import { gallery } from './gallery';
import { handovers } from './handovers';
import { links } from './links';
import { reports } from './reports';
import { rerequests } from './rerequests';
import { uploads } from './uploads';

/** Pictures, videos and files: how they go up and come down, and who gets their keys. */
export const mediaConcerns: readonly Concern[] = [
  links,
  deviceKeys,
  channelEpochs,
  uploads,
  downloads,
  gallery,
  rerequests,
  reports,
  directItems,
  handovers,
  fileRelay,
  facePictures,
  avatars,
  communityIcons,
  emojiAnimations,
];
