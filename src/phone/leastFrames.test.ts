// A reader that asks for more than servers send loses whole frames and entries, and the practice server can't show it,
// as it sends all that the readers ask for. So here is the least that a server may send of every frame and every record
// in it, and all of that has to arrive.
import { expect, test, vi } from 'vitest';
import { readMeshFrame } from '../calls/mesh/meshFrames';
import type { Frame } from '../gateway/contracts';
import * as hubs from '../gateway/hub';
import { connectionFrames } from '../gateway/line/frames';
import { startTestPhone } from './doubles/phone';

/** What a field holds, by the sign after its name; without one, it holds a text. */
const HELD: Readonly<Record<string, unknown>> = {
  '': 'x',
  /** A word that this version doesn't know. The app may read it as one that it knows. */
  '!': 'new',
  '#': 1_700_000_000_000,
  '@': '2026-03-02',
  /** A boolean. It doesn't mark a field as optional. */
  '?': true,
  '~': null,
  '*': ['x'],
  '%': Array(7).fill([]),
  '^': Array(7).fill(null),
};
const FIELD = /(\w+)([!#@?~*%^([]|=[\w-]+)?|, |[ )\]]/g;
const JSON_OF: Readonly<Record<string, string>> = { ' ': ',', ', ': '},{', ')': '}', ']': '}]' };

/** Reads fields such as `userId lastSeen~ kind=dm self(id name) members[userId, userId name]`. */
function read(fields: string): Frame {
  const json = fields.replace(FIELD, (token, name?: string, sign = '') => {
    if (!name) return JSON_OF[token] ?? '';
    if (sign === '(') return `"${name}":{`;
    if (sign === '[') return `"${name}":[{`;
    return `"${name}":${JSON.stringify(sign.startsWith('=') ? sign.slice(1) : HELD[sign])}`;
  });
  return JSON.parse(`{${json}}`);
}

/** Reads frames, each with its type before its fields. */
function framesOf(table: string): readonly Frame[] {
  const rows = table.trim().split(/ \| |\n+/);
  return rows.map((row) => read(`type=${row}`));
}

const person = 'userId username displayName';
const presence = 'status=away lastSeen~ customStatus~';
const friends = `friends[${person} ${presence} mobile?] incoming[${person}] outgoing[${person}]`;
const self = 'id username displayName customStatus~ lastIdentityChangeAt~';
const member = `userId displayName discriminator ${presence}`;
const group = `id name ownerId members[${member}]`;
const chat = 'id unread# mentionUnread# lastActivityTs#';
const secretThreads = 'secretThreads[id lastActivityTs# unread#]';

const message = 'id ts# fromUserId body';
const attachments = 'attachments[mediaId kind mime name bytes# sha256]';
const details = `${attachments} replyTo(id) mentions[userId name] reactions[userId emoji] ai(tokenName)`;
const origin = 'forwardedFrom(authorName sourceKind) interaction(userId command)';
const page = `messages[${message}, ${message} ${details} ${origin} dice(kind=slot value#)]`;
const inChannel = `${message} communityId channelId`;
const sealed = 'id ts# fromUserId toUserId envelope()';
const call = 'id ts# callerId calleeId kind=voice outcome! durationSec#';
const transfer = 'transferId fromUserId toUserId name size# mime mode=p2p state ts#';

const option = 'name description type required?';
const commands = `commands[name description, name description options[${option}, ${option} choices[name value]]]`;
const role = 'id name rank# permissions#';
const rights = 'myPerms(community# channels())';
const community = `id name ownerId channels[id name kind=text position#] roles[${role}] ${rights}`;
const members = `${member} roleIds*, ${member} roleIds* position(managerId~)`;
const overrides = 'overrides[roleId allow# deny#]';
const event = 'id communityId title description startsAt# endsAt#';
const repeat = 'repeat(freq=weekly daysOfWeek# startMinute# durationSec# zone)';

const token = 'id name createdAt#';
const places = ['kind=group groupId', 'kind=channel communityId channelId'];
const drafts = ['kind=dm userId', ...places].map((target) => `id tokenName body target(${target})`);

const days = 'fromDay@ toDay@';
const ofMember = 'communityId userId';
const blocks = 'blocks[startMinute# minutes#]';
const schedule = 'effectiveFrom@ blocks% mode!';
const corrections = 'corrections[dayKey@ correctedAt# correctedBy]';
const request = 'id userId state createdAt#';
const change = 'changes[dayKey@ from[startMinute# minutes#] to[startMinute# minutes#]]';
const price = `dayKey@ minutes# ${blocks}`;
const leave = `${request} typeId ${days} minutes# days[${price}]`;
const part = `span(startMinute# endMinute#) days[${price} taken[startMinute# minutes#]]`;
const effects = 'balanceAfter[leaveYear remainingMinutes~] sickRefunded[dayKey@ minutes#]';
const leaves = `requests[${leave}, ${leave} ${part} ${effects}]`;
const balance = `${ofMember} leaveYear entitlementMinutes~ usedMinutes# remainingMinutes~`;
const year = 'year(entitlementMinutes~ takenMinutes# remainingMinutes~)';
const pots = `takenMinutes# ${year} carried~ totalRemainingMinutes~`;
const lot =
  'inMinutes# takenMinutes# paidOutMinutes# expiredMinutes# atRiskMinutes# expiresOn~ remainingMinutes#';
const carried = `carried(${lot} cappedMinutes# lots[${lot} kind=extra fromYear])`;
const ledger = 'entries[typeId deducts? kind minutes#] payouts[id dayKey@ minutes#]';
const marks = ['kind=home', 'kind=office', 'kind=away place'].map((at) => `${days} part=am location(${at})`);
const week = 'days[weekday# part=day location(kind=home)]';
const offices = 'offices[id name zone]';

const upload = 'url headers() expiresAt#';
const devices = 'devices[keyId pub]';
const secretDevices = 'devices[sdId v2? addedEpoch# online?]';
const link = 'fromAikPub toAikPub link';

const frames = framesOf(`
auth-ok self(${self}) | self-updated self(${self}) | session-token token | update-available version
auth-failed reason | rejected reason | turn-credentials iceServers[urls, urls*] ttlSec# | features-update features()
features-update features() ${secretThreads} | friend-error error | group-error error | community-error error
ai-token-error error | friend-request-in from(${person})
friend-list ${friends} | friend-list ${friends} blocked[${person}]
profile-data profile(${person})
profile-data profile(${person} mutuals[userId displayName] formerHandles[handle until#])
presence userId ${presence} mobile? | presence userId ${presence} customStatus(text expiresAt~) mobile?
ai-status presence=away tokenName | sessions sessions[id label platform current? online? lastUsed# createdAt#]
conversation-list conversations[${chat} kind=dm, ${chat} kind=group lastMessage(body fromUserId)]
conversation-list conversations[${chat} kind=dm] mutes[convoId mutedUntil#] ${secretThreads}
conversation-muted convoId mutedUntil# | group-list groups[${group}] | group-upsert group(${group})
group-removed groupId | group-call-state groupId participantIds*

dm message(${message} toUserId) | dm message(${sealed}) | dm-history withUserId ${page} hasMore?
dm-history withUserId secret? messages[${sealed}] callEvents[${call}] fileTransfers[${transfer}]
dm-edited messageId fromUserId body editedAt# | dm-edited messageId editedAt# envelope() | dm-deleted messageId
dm-reaction messageId userId emoji add? | dm-pinned messageId userId pinned? | dm-pins withUserId ${page}
dm-typing fromUserId isTyping? | dm-receipt byUserId state upToTs# | dm-rejected toUserId clientNonce reason
group-message message(${message} groupId) | group-history groupId ${page} hasMore? reads[userId upToTs#]
group-edited groupId messageId body editedAt# | group-deleted groupId messageId | group-pins groupId ${page}
group-reaction groupId messageId userId emoji add? | group-pinned groupId messageId userId pinned?
group-typing groupId fromUserId isTyping? | group-receipt groupId userId upToTs# | group-rejected clientNonce reason
channel-message message(${inChannel}) | channel-history channelId ${page} hasMore? reads[userId upToTs#]
channel-edited communityId channelId messageId body editedAt# | channel-deleted channelId messageId
channel-reaction channelId messageId userId emoji add? | channel-pinned channelId messageId userId pinned?
channel-pins channelId ${page} | channel-typing channelId fromUserId isTyping? | channel-pruned channelId before#
channel-receipt channelId userId upToTs# | channel-rejected clientNonce reason | read-elsewhere kind id upToTs#
message-full messageId body | message-full-unavailable messageId reason | message-edit-rejected messageId reason
message-search-result query hits[conv messageId fromId body ts#] truncated?

community-list communities[${community}, ${community} bots[botId name online? permissions# ${commands}]]
community-upsert community(${community}) | community-removed communityId
community-role-upsert communityId role(${role}) | community-role-removed communityId roleId
community-bot-status communityId botId online? | community-roster communityId members[${members}]
community-member-delta communityId added[${members}] | community-member-delta communityId removedIds*
voice-state channelId participantIds* | channel-overrides channelId ${overrides}
community-overrides communityId channels[channelId ${overrides}] | community-invites communityId invites[]
community-bans communityId bans[] | community-invite-info code valid?
community-audit communityId entries[id ts#] more? | community-event-upsert communityId event(${event})
community-events communityId events[${event}, ${event} recurrence ${repeat} attendees[userId rsvp=yes]]
community-event-removed communityId eventId | community-event-room communityId eventId roomId
community-event-reminder kind event(${event}) | my-events-done skipped* | bot-peek botId bot() | bot-list bots[id]
bot-upsert bot(id) | bot-removed botId | command-recents channelId recents[botId command lastUsedAt#]
command-invoke-result nonce interactionId | command-invoke-result nonce error
command-private-reply message(${inChannel} interaction(userId command options[name value]))
command-timeout interactionId channelId command

ai-token-list tokens[${token}, ${token} recipients~ places[${places.join(', ')}]]
ai-token-created token(${token}) secret | ai-token-updated tokenId seq#
ai-permissions permissions[fromUserId state=pending requestedAt#]
ai-activity entries[id tokenId tokenName kind at#] | ai-drafts drafts[${drafts.join(', ')}]
ai-draft-result draftId outcome | ai-reach friends[userId status] | ai-ask-result toUserId outcome
call-invite-in roomId from(${person}) | call-invite-reach toUserId roomId reach | call-cancelled fromUserId roomId
call-declined byUserId roomId | call-no-answer toUserId roomId | call-taken roomId | call-promoted roomId groupId
call-event event(${call}) | dm-call-state withUserId roomId participantIds* | callback-request-sent toUserId
callback-requests requests[fromUserId at#]

media-upload-grant items[mediaId] | media-upload-refused reason! | media-unavailable mediaId reason!
media-upload-grant items[mediaId url headers()] ${devices} epoch(channelId epoch# ${devices})
media-request-state mediaId state! | media-url mediaId url expiresAt# | media-reserve-refused mediaId reason
media-url mediaId url expiresAt# epoch(channelId epoch# kcv wrap seal) | media-key mediaIds*
media-usage usedBytes# quotaBytes# items[mediaId bytes# conversationRef createdAt# serverUntil#]
media-history conversationRef items[messageId fromUserId ts# ${attachments}] hasMore?
media-key-needed items[mediaId forKeyId forPub ownWrap] | media-wanted items[mediaId mime sha256 bytes# senderId]
device-key-registered keyId | device-key-registered refused | device-key-added label platform
chan-epoch-committed channelId epoch# accepted? | chan-epoch-key channelId epoch# kcv wrap
chan-epoch-needed items[channelId epoch# kcv ownWrap forKeyId forPub]
media-reserve-grant mediaId reserveId ${upload} ${devices}
media-reserve-grant mediaId reserveId ${upload} epoch(channelId epoch#)
report-evidence-req reportId items[mediaId sha256 bytes# kind senderId] | report-evidence-state reportId mediaId state
report-evidence-grant reportId mediaId aadId url headers() | media-session-end roomId mediaId reason
media-session roomId mediaId role=receive kind mime bytes# sha256 senderId | media-direct-state mediaId state!
media-direct-state mediaId state! delivery[userId delivered?]
file-offer-in transferId fromUserId name size# mime mode=p2p sha256 | file-session transferId roomId
file-offer-out transferId toUserId name size# mime mode=p2p sha256 | file-closed transferId reason
file-relay-in transferId keyEnvelope size# sha256 name mime fromUserId | file-event record(${transfer})
file-relay-grant transferId ${upload} | file-relay-url transferId url expiresAt# | file-delivered transferId
avatar-upload-grant ${upload} | community-icon-upload-grant communityId ${upload}

member-schedules ${ofMember} schedules[${schedule}, ${schedule} holidayCalendarId~ workingRulesId~ coreOverrides^]
member-schedule-impact ${ofMember} | schedule-corrections ${ofMember} ${corrections}
schedule-deviations ${ofMember} ${days} deviations[dayKey@ updatedAt# ${blocks}] ${corrections}
schedule-requests communityId scope requests[${request} ${change}] | leave-requests communityId scope ${leaves}
leave-member-approved ${ofMember} ${leaves} | leave-types communityId types[id name deductsFromBalance?]
leave-setup-list communityId leaveYear members[userId entitlementMinutes~ usedMinutes#] | leave-balance ${balance}
leave-balance ${balance} pots(${pots}) sick(usedMinutes# allowanceMinutes~)
leave-balance ${balance} pots(${pots} ${carried}) ${ledger} | leave-payroll communityId rows[userId]
team-absences communityId ${days} members[userId spans[${days}]]
team-absence-update ${ofMember} ${days} spans[${days}] | sick-reports communityId scope reports[id userId fromDay@]
sick-member-reports ${ofMember} reports[id userId fromDay@]
holiday-calendars communityId days[calendarId dayKey@ name] defaultCalendarId~ | holiday-impact communityId
working-rules communityId sets[id flex? window^ core% maxBlocksPerDay~ minBlockMinutes~] defaultId~
holiday-template-preview communityId | time-notice communityId kind=request item(id kind userId)
time-notice communityId kind=decided item(id kind userId) outcome
work-locations communityId ${days} members[userId spans[${marks.join(', ')}]] ${offices}
work-location-update ${ofMember} ${days} spans[${marks.join(', ')}] | work-offices communityId ${offices}
work-patterns communityId members[userId ${week}] | work-pattern-update ${ofMember} ${week}

secret-status hasIdentity? ${secretDevices}
secret-status hasIdentity? ${secretDevices} pendingReset(resetId mine? landsAt#) | secret-claimed
secret-roster userId entries[roster sig] more? links~ current~ chainAikPub~ link~ inbound~
secret-roster userId entries[roster sig] more? links[${link}] link(fromAikPub sig) inbound(${link})
secret-roster userId entries[roster sig] more? current(aikPub epoch# hash) chainAikPub
secret-roster-changed userId aikPub epoch# | secret-roster-refused userId reason | secret-notice notice(kind) at#
secret-key-seals seals[seal aikPub epoch# hkId] | secret-seal-request-result ok?
secret-hk-retained retained[hkId makers*] | secret-hk-bundles hkId bundles[bundle madeBySdId]
secret-hk-bundles-refused hkId reason | secret-hk-bundle-put-result hkId | secret-result op ok? | secret-recovery blob
secret-recovery refused | secret-device-waiting fromSession sdId label platform until#
secret-provision step fromSession | secret-pair-ticket ticket | secret-pair-ticket refused
secret-pair-redeem-result ticket ok? | secret-pair-redeemed ticket sessionId | secret-ct messageId editSeq# ct
secret-ct-refused messageId reason | secret-backfill-page rows[${sealed}] | secret-backfill-page refused
secret-hk-backfill-result refused[reason]
`);

const callFrames = framesOf(`
peers self peers[id name clientId] | peer-joined peer(id name clientId) | peer-left id | peer-reconnecting id
rejected reason | offer from sdp() | answer from sdp() | ice from candidate() | state from videoOn? micOn?
chat from name text ts# | typing from name isTyping? | reaction from name emoji | hand from name up?
control-request from name | control-grant from name | control-revoke from name | control-deny from name
`);

const createHub = vi.spyOn(hubs, 'createHub');
await startTestPhone();
const [synchronisers] = createHub.mock.lastCall!;
const hub = hubs.createHub(synchronisers);

/** All that was sent. Null may be left out, as it says no more than a missing field. */
const whole = (frame: object): object =>
  JSON.parse(JSON.stringify(frame), function (this: unknown, _, value) {
    if (value === HELD['!']) return expect.any(String);
    return value === null && !Array.isArray(this) ? undefined : value;
  });

test.each([
  ...frames.map((frame) => ({ frame, reader: hub.read })),
  ...callFrames.map((frame) => ({ frame, reader: readMeshFrame })),
])('$frame.type arrives whole', ({ frame, reader }) => {
  expect(reader(frame)).toMatchObject(whole(frame));
});

test('every frame that the app handles is among them', () => {
  const handled = Object.values(synchronisers).flatMap((sync) => Object.keys(sync.frames));
  const tried = new Set(frames.map(({ type }) => type));
  expect(tried).toEqual(new Set([...handled, ...Object.keys(connectionFrames)]));
});
