// Limits of the protocol and of what people may enter. Names ending in _LEN count UTF-16 code units.

// Messages, frames and the outbox.

/** Longest message text when the server does not offer long messages. */
export const MAX_TEXT_LEN = 2000;
/** Longest message text when the server offers long messages (feature longMessages). */
export const MAX_LONG_TEXT_LEN = 50_000;
/** Largest gateway frame the client writes, in UTF-8 bytes of its JSON text. */
export const MAX_FRAME_BYTES = 524_288;
export const MAX_MEDIA_ATTACHMENTS_PER_MSG = 10;
/** Most attachments one message may carry on the wire. */
export const MAX_MEDIA_ATTACHMENTS_ON_WIRE = 40;

// Search.

export const MAX_SEARCH_QUERY_LEN = 128;
export const MIN_SEARCH_QUERY_LEN = 2;

// People: names, handles, profiles and reports.

export const MIN_DISPLAY_NAME_LEN = 2;
export const MAX_DISPLAY_NAME_LEN = 32;
/** Digits of the #number of a handle. */
export const DISCRIMINATOR_LEN = 4;
/** Longest handle accepted from a friend link. */
export const MAX_HANDLE_INPUT_LEN = 64;
export const MAX_BIO_LEN = 300;
export const MAX_CUSTOM_STATUS_LEN = 64;
/** Latest expiry of a custom status, counted from now; 400 days. */
export const MAX_CUSTOM_STATUS_EXPIRY_MS = 34_560_000_000;
/** Largest avatar image upload; 512 KiB. */
export const MAX_AVATAR_BYTES = 524_288;
/** Longest text of a report about a user. */
export const MAX_REPORT_LEN = 1000;
/** Least time between two changes of display name or #number; 30 days. */
export const IDENTITY_CHANGE_COOLDOWN_MS = 2_592_000_000;
/** `IDENTITY_CHANGE_COOLDOWN_MS` in days, for texts. */
export const IDENTITY_CHANGE_COOLDOWN_DAYS = 30;
export const IDENTITY_TOO_SOON_MESSAGE = `You can only change your name or #number once every ${IDENTITY_CHANGE_COOLDOWN_DAYS} days.`;

// Accounts.

export const MIN_PASSWORD_LEN = 8;
export const MAX_PASSWORD_LEN = 200;
export const MAX_EMAIL_LEN = 200;
/** Longest account invite (sign-up) code. */
export const MAX_ACCOUNT_INVITE_CODE_LEN = 32;

// Groups, communities, roles and channels.

export const MAX_GROUP_NAME_LEN = 64;
export const MAX_COMMUNITY_NAME_LEN = 64;
export const MAX_ROLE_NAME_LEN = 64;
export const MAX_ROLES_PER_COMMUNITY = 25;
/** Longest job title of a member. */
export const MAX_POSITION_TITLE_LEN = 64;
/** Longest department of a member. */
export const MAX_POSITION_DEPARTMENT_LEN = 48;
export const MAX_CHANNEL_NAME_LEN = 64;
export const MAX_CHANNEL_TOPIC_LEN = 256;

// AI access, bots and slash commands.

export const MAX_AI_TOKEN_NAME_LEN = 32;
/** Most friends or places in the scope of one AI access token. */
export const MAX_AI_SCOPE_TARGETS = 50;
/** Longest slash-command name (lower-case letters, digits, "_" and "-"). */
export const MAX_BOT_COMMAND_NAME_LEN = 32;
export const MAX_COMMAND_ARG_TEXT_LEN = 1000;

// Events and calls.

export const MAX_EVENT_TITLE_LEN = 128;
export const MAX_EVENT_DESCRIPTION_LEN = 600;
export const MAX_EVENT_INVITEES = 50;
/** Most community ids named in one partial "my-events-req" (the retry for some communities only). */
export const MY_EVENTS_RETRY_MAX = 100;
/** Longest event that has a call; a longer or all-day event is a calendar marker without one. */
export const MAX_EVENT_DURATION_SEC = 86_400;
/** Most calendar days one event may cover. */
export const MAX_EVENT_SPAN_DAYS = 31;
/** Least time between two start alerts of the same event (the phone drops a repeat that comes within four fifths of it). */
export const EVENT_FIRE_COOLDOWN_SEC = 600;
/** An event's call may be joined from this long before its start until this long after its end. */
export const EVENT_JOIN_GRACE_SEC = 900;
/** Most participants of one call room. */
export const MAX_PEERS_PER_ROOM = 6;
/** How long an unanswered ring lasts. */
export const RING_TIMEOUT_MS = 60_000;
/** Extra wait after the ring time-out before an outgoing ring ends. */
export const RING_OUT_GRACE_MS = 3000;
/** After a peer announces an app update, how long a one-to-one call waits before it ends as alone. */
export const UPDATE_RECONNECT_HOLD_MS = 300_000;

// Media and files.

/** Longest file name kept for a sent or received file. */
export const MAX_FILE_NAME_LEN = 128;
/** Default storage quota of an account; 2 GiB. */
export const STORAGE_QUOTA_BYTES_DEFAULT = 2_147_483_648;
/** Largest attachment the server stores; a larger one can only go Direct only; 256 MiB. */
export const MAX_MEDIA_FILE_BYTES = 268_435_456;
/** Largest file relayed through the server; 256 MiB. */
export const MAX_RELAY_FILE_BYTES = 268_435_456;
/** Largest file sent directly between devices; 4 GiB. */
export const MAX_P2P_FILE_BYTES = 4_294_967_296;
/** Largest file or video the phone offers to send; 64 MiB. */
export const MOBILE_FILE_SEND_MAX_BYTES = 67_108_864;
/** Longest voice note; 15 minutes. */
export const VOICE_NOTE_MAX_MS = 900_000;
export const VIDEO_NOTE_MAX_MS = 60_000;
/** Largest voice note; 16 MiB. */
export const MAX_VOICE_NOTE_BYTES = 16_777_216;
/** Largest video note; 32 MiB. */
export const MAX_VIDEO_NOTE_BYTES = 33_554_432;
/** Largest attachment sent Direct only (device to device, never stored by the server); 4 GiB. */
export const MAX_DIRECT_FILE_BYTES = 4_294_967_296;
/** Largest Direct-only attachment the phone receives; 256 MiB. */
export const MOBILE_DIRECT_RECEIVE_MAX_BYTES = 268_435_456;
/** Chunk size of Direct-only delivery. */
export const MEDIA_DIRECT_CHUNK_BYTES = 16_384;
/** Interval at which Direct-only delivery repeats its metadata. */
export const MEDIA_DIRECT_REPEAT_META_MS = 1000;

// Working time, schedules and working rules (company communities).

export const MAX_BLOCKS_PER_DAY = 6;
/** Most contracted minutes in a week; 7 days. */
export const MAX_CONTRACTED_WEEKLY_MINUTES = 10_080;
/** Most days one schedule change may cover. */
export const MAX_CHANGE_DAYS = 14;
export const MAX_SCHEDULE_NOTE_LEN = 300;
/** Most working minutes on one day in a member's own hours change; 12 hours. */
export const MAX_SELF_DAY_MINUTES = 720;
/** Least rest between two working days; 11 hours. */
export const MIN_DAILY_REST_MINUTES = 660;
/** How far ahead schedules reach when the community sets nothing. */
export const SCHEDULE_HORIZON_DEFAULT_DAYS = 90;
/** Furthest schedule horizon a community may set. */
export const SCHEDULE_HORIZON_MAX_DAYS = 730;
/** Earliest calendar day an employer may enter. */
export const EMPLOYER_EARLIEST_DAY = '1900-01-01';
/** Window of recent hours corrections, days back from now. */
export const RECENT_CORRECTIONS_DAYS = 90;
/** Most recent hours corrections kept in the list. */
export const MAX_RECENT_CORRECTIONS_LISTED = 100;
/** Longest range of one hours-deviation query. */
export const MAX_DEVIATION_RANGE_DAYS = 400;
export const MAX_WORKING_RULE_SETS_PER_COMMUNITY = 20;
export const MAX_WORKING_RULES_NAME_LEN = 40;
export const MAX_WORKING_RULE_BLOCKS_PER_DAY = 6;

// Leave.

export const MAX_LEAVE_TYPE_NAME_LEN = 40;
/** Largest leave entitlement; 366 days. */
export const MAX_LEAVE_ENTITLEMENT_MINUTES = 527_040;
export const MAX_LEAVE_REQUEST_DAYS = 92;
/** Longest range of one team-absence query. */
export const MAX_TEAM_ABSENCE_RANGE_DAYS = 92;
export const MAX_PENDING_LEAVE_REQUESTS_PER_MEMBER = 5;
/** Most approved leave entries listed for the people who run HR. */
export const MAX_HR_APPROVED_LEAVE_LISTED = 20;
/** Highest carry-over cap of leave; 2000 hours. */
export const LEAVE_CARRY_CAP_MAX_MINUTES = 120_000;
/** Latest expiry of carried-over leave, months (at least 1). */
export const LEAVE_CARRY_EXPIRY_MAX_MONTHS = 12;
/** Latest expiry of extra carried-over leave, months (at least 1). */
export const LEAVE_CARRY_EXTRA_EXPIRY_MAX_MONTHS = 120;
export const MAX_LEAVE_PAYOUTS_PER_MEMBER_YEAR = 50;

// Holidays.

export const MAX_HOLIDAY_CALENDARS_PER_COMMUNITY = 10;
export const MAX_HOLIDAY_RULES_PER_CALENDAR = 80;
export const MAX_HOLIDAY_CALENDAR_NAME_LEN = 40;
export const MAX_HOLIDAY_NAME_LEN = 60;

// Work locations.

/** Days before today that the work-location window reaches back. */
export const WORK_LOCATION_PAST_DAYS = 7;
/** Most days one work-location write covers (longer ranges are sent in pieces of 92 days). */
export const MAX_WORK_LOCATION_SET_DAYS = 92;
/** Longest range of one work-location query. */
export const MAX_WORK_LOCATION_RANGE_DAYS = 42;
/** Longest free-text work place. */
export const MAX_WORK_PLACE_LEN = 60;
export const MAX_WORK_OFFICE_NAME_LEN = 40;
export const MAX_WORK_OFFICES_PER_COMMUNITY = 20;
/** Most marks in a usual week of work locations. */
export const MAX_WORK_PATTERN_ENTRIES = 14;
/** Highest number of remote days a work-location limit may allow (0 to 6). */
export const WORK_LIMIT_MAX_REMOTE_DAYS = 6;
