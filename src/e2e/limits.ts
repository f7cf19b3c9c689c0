// Sizes, counts and times of the secret chats. They bound bytes that travel between devices: each is part
// of the protocol. _B64_LEN and _B64_MAX count base64url characters without padding.
import { DAY_MS } from '../vocabulary/dates/calendar';
import { MAX_LONG_TEXT_LEN, MAX_TEXT_LEN } from '../vocabulary/limits';

const b64Length = (bytes: number) => Math.ceil((bytes * 4) / 3);

const TAG_BYTES = 16;
/** What a sealed box adds to its plaintext: version, one-time key, nonce and tag. */
export const SEALED_BOX_OVERHEAD = 1 + 32 + 12 + TAG_BYTES;

// Ids, keys and signatures.

export const SECRET_SDID_BYTES = 16;
export const SECRET_SDID_B64_LEN = b64Length(SECRET_SDID_BYTES);
export const SECRET_KEY_B64_LEN = b64Length(32);
export const SECRET_SIG_B64_LEN = b64Length(64);

// Rosters.

export const SECRET_MAX_DEVICES = 16;
/** In code points. */
export const SECRET_DEVICE_LABEL_MAX = 40;
/** In UTF-8 bytes. */
export const SECRET_USER_ID_MAX = 128;
export const SECRET_ROSTER_MAX_BYTES =
  72 + SECRET_USER_ID_MAX + SECRET_MAX_DEVICES * (95 + 4 * SECRET_DEVICE_LABEL_MAX);
export const SECRET_ROSTER_B64_MAX = b64Length(SECRET_ROSTER_MAX_BYTES);
/** Most signed rosters in one page from the server. */
export const SECRET_CHAIN_PAGE = 16;

// Device provisioning.

/** Longest data of a provisioning frame, in base64url characters. */
export const SECRET_PROVISION_DATA_MAX = 32_768;
/**
 * Lifetime of a device-linking run, of a sign-in link's part for the secret chats, and of the record of a device just
 * added.
 */
export const SECRET_PROVISION_TTL_MS = 60_000;
/** Hellos with a bad MAC taken from one sender in one run before that sender is refused. */
export const SECRET_PROVISION_MAX_BAD_MACS = 5;
/** Most earlier identity keys carried for one contact pin in a key frame. */
export const SECRET_CARRIED_HELD_MAX = 8;
export const SECRET_CARRIED_BURNED_MAX = 64;
export const SECRET_APPROVAL_CODE_LEN = 16;
export const SECRET_APPROVAL_SECRET_BYTES = 10;
export const SECRET_LINK_SECRET_BYTES = 32;

// Identity resets.

/** Delay before a reset that no old key vouched for takes effect. */
export const SECRET_RESET_DELAY_MS = 3 * DAY_MS;
export const SECRET_RESET_ID_MAX = 64;
/** How long a veto is retried after the reset would have taken effect. */
export const SECRET_RESET_HOLD_MAX_MS = DAY_MS;

// Messages, version 1.

export const SECRET_TEXT_MAX = MAX_TEXT_LEN;
export const SECRET_UUID_BYTES = 16;
export const SECRET_UUID_B64_LEN = b64Length(SECRET_UUID_BYTES);
/** Most devices in one message's audience. */
export const SECRET_AUDIENCE_MAX = 32;
const SECRET_MSG_WRAP_BYTES = SEALED_BOX_OVERHEAD + 32;
export const SECRET_MSG_WRAP_B64_LEN = b64Length(SECRET_MSG_WRAP_BYTES);
export const SECRET_FORWARD_NAME_MAX = 64;
export const SECRET_HEADER_MAX_BYTES = 935;
export const SECRET_HEADER_B64_MAX = b64Length(SECRET_HEADER_MAX_BYTES);
/** Flags, the text with its byte count, a reply reference and a forwarded-from name. */
export const SECRET_PAYLOAD_MAX_BYTES = 2 + (2 + 3 * SECRET_TEXT_MAX) + 146 + 194;
export const SECRET_CT_B64_MAX = b64Length(SECRET_PAYLOAD_MAX_BYTES + TAG_BYTES);
/** Largest honest gap between the sending time and the server's; an unsent message this old is stale. */
export const SECRET_SENT_AT_SKEW_MS = 600_000;
/** Dismissed notice lines remembered for an account. */
export const SECRET_LIMITS_LINE_REMEMBERED = 200;

// Version 2 of rosters, headers and payloads.

export const SECRET_ROSTER_V2_MAX_BYTES = 4411;
export const SECRET_ROSTER_V2_B64_MAX = b64Length(SECRET_ROSTER_V2_MAX_BYTES);
export const SECRET_HEADER_V2_MAX_BYTES = SECRET_HEADER_MAX_BYTES + 2 * 32;
export const SECRET_HEADER_V2_B64_MAX = b64Length(SECRET_HEADER_V2_MAX_BYTES);
export const SECRET_TEXT_V2_MAX = MAX_LONG_TEXT_LEN;
export const SECRET_PAYLOAD_V2_MAX_BYTES = 2 + (4 + 3 * SECRET_TEXT_V2_MAX) + 146 + 194;
export const SECRET_CT_V2_B64_MAX = b64Length(SECRET_PAYLOAD_V2_MAX_BYTES + TAG_BYTES);
/** Longer ciphertexts are left out of frames and fetched on their own. */
export const SECRET_CT_INLINE_B64_MAX = SECRET_CT_B64_MAX;

// Hidden keys.

export const SECRET_HK_ID_BYTES = 16;
export const SECRET_HK_ID_B64_LEN = b64Length(SECRET_HK_ID_BYTES);
const SECRET_HK_WRAP_BYTES = SEALED_BOX_OVERHEAD + 32;
export const SECRET_HK_WRAP_B64_LEN = b64Length(SECRET_HK_WRAP_BYTES);
export const SECRET_HK_WRAPS_SEND_MAX = 2;
/** Most hidden-key wraps that an owner adds to one message. */
export const SECRET_HK_WRAPS_OWNER_MADE_MAX = 4;
/** Further wraps of a delivered message are ignored. */
export const SECRET_HK_WRAPS_READ_MAX = 5;

// Anchors, key seals and bundles.

/** Most reset links in an anchor block, a recovery blob or a roster page. */
export const SECRET_LINKS_MAX = 16;
export const SECRET_LINK_BYTES = 32 + 32 + 32 + 64;
export const SECRET_ANCHOR_BLOCK_MAX_BYTES = 97 + SECRET_LINKS_MAX * SECRET_LINK_BYTES;
export const SECRET_KEY_SEAL_MAX_BYTES = SEALED_BOX_OVERHEAD + 1 + 2 * 32 + SECRET_ANCHOR_BLOCK_MAX_BYTES;
export const SECRET_KEY_SEAL_B64_MAX = b64Length(SECRET_KEY_SEAL_MAX_BYTES);
export const SECRET_KEY_SEALS_FRAME_MAX = 15;
export const SECRET_KEY_SEALS_PUSH_MAX = 34;
export const SECRET_HK_BUNDLE_KEYS_MAX = 2048;
export const SECRET_HK_BUNDLE_MAX_BYTES = SEALED_BOX_OVERHEAD + 2 + 48 * SECRET_HK_BUNDLE_KEYS_MAX;
export const SECRET_HK_BUNDLE_B64_MAX = b64Length(SECRET_HK_BUNDLE_MAX_BYTES);
export const SECRET_HK_BUNDLES_PAGE = 3;
/** Most retained hidden keys listed for an account. */
export const SECRET_HK_RETAINED_MAX = 32;
/** Most bundle makers listed for one retained hidden key. */
export const SECRET_HK_MAKERS_MAX = 17;
/** Most retained hidden keys acknowledged as opened in one answer. */
export const SECRET_HK_ACKS_MAX = 32;

// Recovery.

export const SECRET_RECOVERY_BLOB_MAX_BYTES = 261 + SECRET_USER_ID_MAX + SECRET_LINKS_MAX * SECRET_LINK_BYTES;
export const SECRET_RECOVERY_BLOB_B64_MAX = b64Length(SECRET_RECOVERY_BLOB_MAX_BYTES);
/** Separators not counted. */
export const SECRET_RECOVERY_CODE_LEN = 28;
export const SECRET_RECOVERY_KEY_BYTES = 16;

// Pairing.

/** "p_" and 22 more characters. */
export const SECRET_PAIR_TICKET_LEN = 24;
export const SECRET_PAIR_TICKET_TTL_MS = 60_000;
export const SECRET_PAIR_SECRET_BYTES = 32;

// Back-fill of hidden-key wraps.

export const SECRET_BACKFILL_PAGE_ROWS = 50;
export const SECRET_BACKFILL_BATCH = 32;

// Held rosters (the last roster of each earlier identity) and pins.

export const SECRET_HELD_ROSTERS_MAX = 16;
export const SECRET_HELD_ROSTERS_CARRIED_MAX = 2;
export const SECRET_HELD_ROSTER_DEVICES_MAX = 32;
export const SECRET_HELD_ROSTER_HK_IDS_MAX = 64;
/** Most roster hashes, hidden-key ids and log entries in one pin, and most entries of one backward walk. */
export const SECRET_PIN_HASHES_MAX = 1000;
export const SECRET_LINKED_CHAINS_KEPT = 16;

// Timing.

/** A device not heard from for this long no longer holds back the upgrade to roster version 2. */
export const SECRET_UPGRADE_STALE_MS = 14 * DAY_MS;
/** A sole device without a recovery key is nudged once it has been certified this long. */
export const SECRET_NUDGE_AFTER_MS = 7 * DAY_MS;
/** Window after a restore in which contacts without a pin receive seed pins. */
export const SECRET_RESTORE_SEED_MS = 60_000;
/** How long a copied recovery code stays on the clipboard. */
export const SECRET_RECOVERY_CLIPBOARD_MS = 60_000;
export const SECRET_SEED_TIMEOUT_MS = 60_000;
