import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { type AiSync, createAiSync } from '../../../gateway/ai/sync';
import { createOpenLine } from '../../../gateway/doubles/openLine';
import { startTestPhone } from '../../../phone/doubles/phone';
import { systemClock } from '../../../platform/clock';
import { createFakeClock } from '../../../platform/doubles/clock';
import { useStore } from '../../../state/hooks/useStore';
import { AI_ACTIVITY_CLEAR } from '../../../vocabulary/aiTexts';
import type { Friend } from '../../../vocabulary/people/people';
import { ConnectionWaitContext } from '../../controls/connectionWait';
import { createSettings } from '../settings';
import { SettingsContext } from '../useSettings';
import { AiAccessPanel } from './AiAccessPanel';
import { AiActivityRows } from './AiActivityRows';
import { AiPrivacySection } from './AiPrivacySection';

const friends = ['Ann', 'Ben', 'Cleo'].map((name) => ({ userId: name, displayName: name }) as Friend);
const button = (name: string | RegExp) => page.getByRole('button', { name });

const Panel = ({ sync, serverUrl }: { readonly sync: AiSync; readonly serverUrl: string }) => (
  <AiAccessPanel
    connected
    ai={useStore(sync)}
    serverUrl={serverUrl}
    settings={{ friends, places: [], reach: true }}
    now={1}
  />
);

async function openPanel(serverUrl = 'wss://home.example') {
  const clock = createFakeClock();
  const line = createOpenLine(clock);
  const sync = createAiSync({ ...line, clock, friends: () => friends });
  sync.api.requestAiTokens();
  sync.api.requestAiReach();
  await render(<Panel sync={sync} serverUrl={serverUrl} />);
  return { handle: sync.handle, sent: line.sent };
}

const token = { id: 't', name: 'Helper', createdAt: 1 };

test('text typed for a new token survives the late arrival of the token list, and "Done" hides the secret', async () => {
  const { handle, sent } = await openPanel();
  const name = page.getByLabelText('AI token name');
  await name.fill('Tool');
  handle({ type: 'ai-token-list', tokens: [token] });
  await expect.element(button('Open the settings of Helper')).toBeVisible();
  await expect.element(name).toHaveValue('Tool');
  await button('Create AI token').click();
  expect(sent.at(-1)).toMatchObject({ type: 'ai-token-create', name: 'Tool', caps: 1 });
  handle({ type: 'ai-token-created', token: { ...token, id: 'u', name: 'Tool' }, secret: 'open-sesame' });
  await expect.element(page.getByText('open-sesame')).toBeVisible();
  const copy = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await button('Copy token').click();
  await expect.element(button('Copied')).toBeVisible();
  await button('Copy the Claude Code command').click();
  await expect.element(button('Copy token')).toBeVisible();
  expect(copy.mock.calls).toEqual([['open-sesame'], [expect.stringContaining(' open-sesame')]]);
  await button('Done').click();
  await expect.element(page.getByText('open-sesame')).not.toBeInTheDocument();
});

test('a server address that a shell would interpret gives no command to copy', async () => {
  const { handle } = await openPanel('wss://home.example/$(id)');
  handle({ type: 'ai-token-created', token, secret: 'open-sesame' });
  await expect.element(button('Copy token')).toBeVisible();
  await expect.element(button(/command/)).not.toBeInTheDocument();
});

test('a friend who was asked keeps their place in the list', async () => {
  const { handle, sent } = await openPanel();
  const reach = (...asked: string[]) =>
    handle({
      type: 'ai-reach',
      friends: friends.map(({ userId }) => ({ userId, status: asked.includes(userId) ? 'asked' : 'ask' })),
    });
  reach();
  await button('Ask Cleo now').click();
  expect(sent.at(-1)).toEqual({ type: 'ai-permission-ask', toUserId: 'Cleo' });
  reach('Cleo');
  await expect.element(button('Ask Cleo now')).not.toBeInTheDocument();
  const top = (name: string) => page.getByText(name, { exact: true }).element().getBoundingClientRect().top;
  expect(top('Cleo')).toBeGreaterThan(top('Ben'));
});

test('AI activity can be deleted only while its list is of the current connection', async () => {
  const entry = { id: 'e', tokenId: 't', tokenName: 'Helper', kind: 'dm', target: 'Ann', count: 1, at: 1 };
  const rows = (connected: boolean) => (
    <AiActivityRows entries={[entry]} now={2} connected={connected} onDelete={vi.fn()} onClear={vi.fn()} />
  );
  const screen = await render(rows(false));
  await expect.element(button(AI_ACTIVITY_CLEAR)).toBeDisabled();
  await expect.element(button(/^Delete “/)).not.toBeInTheDocument();
  await screen.rerender(rows(true));
  await expect.element(button(AI_ACTIVITY_CLEAR)).toBeEnabled();
  await expect.element(button(/^Delete “/)).toBeVisible();
});

test('a decision about a friend’s AI tells the server which state the screen showed', async () => {
  const { phone, signIn, deliver, take, sockets } = await startTestPhone({ hosts: { clock: systemClock } });
  await signIn({ aiDms: true, aiReach: true, aiSettings: true });
  deliver({ type: 'friend-list', friends, incoming: [], outgoing: [], blocked: [] });
  const permission = { requestedAt: 1, decidedAt: 7, quiet: false };
  deliver({
    type: 'ai-permissions',
    permissions: [
      { ...permission, fromUserId: 'Ann', state: 'allowed' },
      { ...permission, fromUserId: 'Ben', state: 'declined' },
      { ...permission, fromUserId: 'Cleo', state: 'allowed' },
      { ...permission, fromUserId: 'gone', state: 'allowed' },
    ],
  });
  const settings = createSettings(phone);
  const section = (isWaiting: boolean) => (
    <ConnectionWaitContext value={isWaiting}>
      <SettingsContext value={settings}>
        <AiPrivacySection />
      </SettingsContext>
    </ConnectionWaitContext>
  );
  const { rerender } = await render(section(false));
  const ann = page.getByRole('switch', { name: 'AI messages from Ann' });
  await ann.click();
  await expect.element(ann).toHaveAttribute('aria-busy', 'true');
  await button('Allow AI messages from Ben').click();
  await page.getByRole('switch', { name: 'Let Ben’s AI see when I’m online' }).click();
  await button('Allow AI messages from Ben').click();
  await vi.waitFor(() =>
    expect(take('ai-permission-set')).toEqual([
      { fromUserId: 'Ann', allow: false, expect: 'allowed', expectAt: 7 },
      { fromUserId: 'Ben', allow: true, expect: 'declined', expectAt: 7, seePresence: false },
    ]),
  );

  // Offline, a friend's AI can be blocked but not allowed.
  const cleo = page.getByRole('switch', { name: 'AI messages from Cleo' });
  sockets.last().drop();
  await cleo.click();
  await expect.element(cleo).not.toBeChecked();
  await expect.element(cleo).toBeDisabled();
  // A line that comes and goes with each short break would move all friends below it.
  expect(cleo.element()).not.toHaveAccessibleDescription(/^Waiting for the connection/);
  await rerender(section(true));
  await expect.element(cleo).toHaveAccessibleDescription(/^Waiting for the connection/);
  await expect.element(button('Allow AI messages from Ben')).toBeDisabled();
  expect(await phone.holdsPendingChanges()).toBe(true);
});
