import { useState } from 'react';
import { offersAvatars } from '../../../media/client/offers';
import { avatarActions } from '../../../media/refusals';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { IDENTITY_CHANGE_COOLDOWN_DAYS } from '../../../vocabulary/limits';
import type { SelfUser } from '../../../vocabulary/people/people';
import { presetOf } from '../../controls/avatarColors';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import type { SettingsEntry, SettingsPage } from '../settingsPage';
import { useSettings } from '../useSettings';
import { AvatarColourSheet } from './AvatarColourSheet';
import { BioSheet } from './BioSheet';
import { IdentitySheet } from './IdentitySheet';
import { useSelfToBe } from './useSelfToBe';
import { useSquareChooser } from './useSquareChooser';

const IDENTITY: SettingsEntry = {
  label: 'Display name and number',
  words: 'name handle username tag rename',
};
const BIO: SettingsEntry = { label: 'Bio', words: 'about me description' };
const PICTURE: SettingsEntry = {
  label: 'Profile picture',
  words: 'avatar photo image change remove',
  isOffered: ({ phone }) => offersAvatars(phone.gateway),
};
const COLOUR: SettingsEntry = { label: 'Avatar colour', words: 'color initials circle' };

function PictureRows({ self }: { readonly self: SelfUser | null }) {
  const { gateway, notices } = useSettings().phone;
  const avatar = useGatewayValue(gateway, (g) => g.avatar);
  const { busy, onChange, onRemove } = avatarActions(avatar, notices.showNotice);
  const { chooser, chooseSquare } = useSquareChooser();
  return (
    <>
      <SettingsAction
        label={busy ? 'Uploading…' : self?.avatarUrl ? 'Change picture' : 'Add a picture'}
        hint="Square-cropped and shrunk on this phone before it’s uploaded."
        disabled={!self}
        busy={busy}
        onPress={() => void onChange(chooseSquare)}
      />
      {/* Shown from the start of an upload: appearing at its end, the row could come up under a finger. */}
      {(self?.avatarUrl || busy) && (
        <SettingsAction
          tone="danger"
          label="Remove picture"
          hint="Go back to your initials and colour."
          disabled={busy}
          onPress={onRemove}
        />
      )}
      {chooser}
    </>
  );
}

function ProfileSection() {
  const settings = useSettings();
  const { gateway } = settings.phone;
  const self = useSelfToBe(settings.phone);
  const friendError = useGatewayValue(gateway, (g) => g.people.friendError);
  const hasPictures = useGatewayValue(gateway, () => PICTURE.isOffered?.(settings) === true);
  const [sheet, setSheet] = useState<'identity' | 'bio' | 'colour' | null>(null);
  const close = () => setSheet(null);
  const colour = presetOf(self?.avatarAccent).label;
  return (
    <SettingsSection>
      <SettingsAction
        chevron
        label={IDENTITY.label}
        hint={
          self
            ? `You are ${self.username}. You can change them once every ${IDENTITY_CHANGE_COOLDOWN_DAYS} days.`
            : 'How friends find and add you.'
        }
        disabled={!self}
        onPress={() => setSheet('identity')}
      />
      <SettingsAction
        chevron
        label={BIO.label}
        hint={self?.bio || 'A short line on your profile card. Not set.'}
        hintLines={2}
        written={self?.bio ? 'hint' : undefined}
        disabled={!self}
        onPress={() => setSheet('bio')}
      />
      {hasPictures && <PictureRows self={self} />}
      <SettingsAction
        chevron
        label={COLOUR.label}
        hint={`${colour}. Your initials circle when there’s no picture.`}
        disabled={!self}
        onPress={() => setSheet('colour')}
      />
      {self && sheet === 'identity' && (
        <IdentitySheet
          displayName={self.displayName}
          username={self.username}
          lastIdentityChangeAt={self.lastIdentityChangeAt}
          friendError={friendError}
          clearError={gateway.people.clearFriendError}
          onSubmit={gateway.people.updateProfile}
          onClose={close}
        />
      )}
      {self && sheet === 'bio' && (
        <BioSheet
          initial={self.bio ?? ''}
          onSave={settings.tellingOfWait(gateway.people.setBio)}
          onClose={close}
        />
      )}
      {self && sheet === 'colour' && (
        <AvatarColourSheet
          current={self.avatarAccent}
          onPick={settings.tellingOfWait(gateway.people.setAvatarAccent)}
          onClose={close}
        />
      )}
    </SettingsSection>
  );
}

export const profilePage: SettingsPage = {
  title: 'Profile',
  summary: () => 'Name, bio, picture and colour',
  contents: [IDENTITY, BIO, PICTURE, COLOUR],
  Body: ProfileSection,
};
