import { useState } from 'react';
import { Pressable, Text, TextInput, View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { createStore } from '../../state/store';
import { AlertHost } from './AlertHost';
import { showAlert } from './alert';
import { BottomSheet, sheetRoom } from './BottomSheet';
import { useBackLayer } from './backLayers';
import { NewlyShown } from './NewlyShown';
import { AppNotice, NoticeLine, ShownNoticeContext } from './NoticeLine';
import { OverApp } from './OverApp';

const button = (name: string) => page.getByRole('button', { name });

interface ConversationProps {
  log?: (what: string) => void;
  inner?: () => void;
  /** The question takes the place of the sheet. */
  replaced?: boolean;
}

/** A conversation that back closes, with a sheet above it. */
function Conversation({ log = () => {}, inner, replaced = false }: ConversationProps) {
  const [sheet, setSheet] = useState(false);
  useBackLayer(true, 'thread', () => log('thread'));
  useBackLayer(true, 'tab', () => log('tab'));
  return (
    <View>
      <Pressable role="button" onPress={() => setSheet(true)}>
        <Text>Open</Text>
      </Pressable>
      {sheet && (
        <BottomSheet
          accessibilityLabel="Choices"
          onBack={inner}
          onClose={() => {
            log('sheet');
            setSheet(false);
          }}
        >
          <Text>Between controls</Text>
          <Pressable
            role="button"
            onPress={() => {
              setSheet(!replaced);
              showAlert('Sure?', '', [{ text: 'Cancel', style: 'cancel' }]);
            }}
          >
            <Text>Ask</Text>
          </Pressable>
        </BottomSheet>
      )}
      <AlertHost />
    </View>
  );
}

test('each press of back closes only the topmost thing', async () => {
  const log = vi.fn();
  await render(<Conversation log={log} />);
  await button('Open').click();
  await button('Ask').click();
  await expect.element(page.getByRole('dialog', { name: 'Sure?' })).toBeVisible();

  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('Sure?')).not.toBeInTheDocument();
  expect(log).not.toHaveBeenCalled();
  await expect.element(page.getByRole('dialog', { name: 'Choices' })).toBeVisible();

  history.back();
  await expect.element(page.getByText('Between controls')).not.toBeInTheDocument();
  expect(log.mock.calls).toEqual([['sheet']]);

  await userEvent.keyboard('{Escape}');
  expect(log.mock.calls).toEqual([['sheet'], ['thread']]);
});

test("a tap on the dimmed app closes a sheet, a tap on the sheet doesn't", async () => {
  const log = vi.fn();
  const inner = vi.fn();
  await render(<Conversation log={log} inner={inner} />);
  await button('Open').click();
  await page.getByText('Between controls').click();
  await userEvent.keyboard('{Escape}');
  expect(inner).toHaveBeenCalledOnce();
  expect(log).not.toHaveBeenCalled();

  await page.getByTestId('sheet-backdrop').click({ position: { x: 10, y: 10 } });
  expect(log.mock.calls).toEqual([['sheet']]);
});

test("a phone's screen reader says a sheet's name instead of all its text, and finds no empty stops", async () => {
  await render(<Conversation log={() => {}} />);
  await button('Open').click();
  await expect.element(page.getByRole('dialog', { name: 'Choices' })).toHaveFocus();
  const stops = [...document.querySelectorAll('[tabindex]:not([aria-hidden=true], [aria-hidden=true] *)')];
  expect(stops.map(({ role }) => role)).toEqual(['dialog', 'button']);
});

test.each([
  ['a sheet', false, () => userEvent.keyboard('{Escape}')],
  [
    'a question that took the place of a sheet',
    true,
    async () => {
      await button('Ask').click();
      await button('Cancel').click();
    },
  ],
])(
  'after %s, the focus is back at the button that had opened it, and nothing has scrolled there',
  async (_, replaced, close) => {
    await render(
      <div data-testid="scroller" style={{ height: 200, overflow: 'auto' }}>
        <Conversation replaced={replaced} />
        <div style={{ height: 600 }} />
      </div>,
    );
    const scroller = page.getByTestId('scroller').element();
    scroller.scrollTop = 10;
    button('Open').element().focus({ preventScroll: true });
    await userEvent.keyboard('{Enter}');
    await expect.element(button('Ask')).toBeVisible();
    await close();
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
    await expect.element(button('Open')).toHaveFocus();
    expect(scroller.scrollTop).toBe(10);
  },
);

test('buttons that replace others ignore presses at first', async () => {
  const pressed = vi.fn();
  const asking = (question: string) => (
    <NewlyShown question={question}>
      <Pressable role="button" onPress={() => pressed(question)}>
        <Text>Allow</Text>
      </Pressable>
    </NewlyShown>
  );
  const screen = await render(asking('Ann?'));
  const allow = button('Allow');
  (allow.element() as HTMLElement).click();
  expect(pressed).not.toHaveBeenCalled();
  await allow.click();
  await screen.rerender(asking('Ben?'));
  (allow.element() as HTMLElement).click();
  expect(pressed.mock.calls).toEqual([['Ann?']]);
  await allow.click();
  expect(pressed.mock.calls).toEqual([['Ann?'], ['Ben?']]);
});

test('a sheet leaves room for the system bars and the keyboard', () => {
  const insets = { top: 24, bottom: 16 };
  expect(sheetRoom({ windowHeight: 800, insets, statusBar: 30, extraBottomPad: 300 })).toEqual({
    maxHeight: 754,
    paddingBottom: 324,
  });
});

test('alerts are shown one after the other, and a button may open another alert', async () => {
  const done = vi.fn();
  await render(<AlertHost />);
  showAlert('First', 'Really?', [
    { text: 'No', style: 'cancel', onPress: () => done('no') },
    {
      text: 'Yes',
      onPress: () => showAlert('Third', undefined, [{ text: 'Fine', onPress: () => done('fine') }]),
    },
  ]);
  showAlert('Second', '', [
    { text: 'Keep', style: 'cancel', onPress: () => done('keep') },
    { text: 'Delete', style: 'destructive', onPress: () => done('delete') },
  ]);
  // Clicks that come too early for anybody to have read the alert.
  for (const find of [() => button('Yes').query(), () => page.getByTestId('alert-backdrop').query()]) {
    ((await vi.waitUntil(find, { interval: 1 })) as HTMLElement).click();
  }
  await expect.element(page.getByText('First')).toBeVisible();
  await expect.element(page.getByText('Second')).not.toBeInTheDocument();
  await button('Yes').click();
  await expect.element(page.getByText('Second')).toBeVisible();
  await page.getByTestId('alert-backdrop').click({ position: { x: 5, y: 5 } });
  await button('Fine').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(done.mock.calls).toEqual([['keep'], ['fine']]);
});

test('an alert that was opened by a press can be answered at once', async () => {
  await render(<Conversation log={() => {}} />);
  await button('Open').click();
  await button('Ask').click();
  const cancel = await vi.waitUntil(() => button('Cancel').query(), { interval: 1 });
  (cancel as HTMLElement).click();
  await expect.element(page.getByText('Sure?')).not.toBeInTheDocument();
});

test('a tap on a notice dismisses it, and one beside it reaches what lies beneath', async () => {
  const [beneath, dismissed] = [vi.fn(), vi.fn()];
  await render(
    <View style={{ height: 300 }}>
      <Pressable role="button" onPress={beneath} style={{ height: 300 }}>
        <Text>Beneath</Text>
      </Pressable>
      <NoticeLine notice="Ben in Weekend hike" place={{ top: 20 }} onDismiss={dismissed} />
    </View>,
  );
  await page.getByText('Ben in Weekend hike').click();
  expect([beneath.mock.calls.length, dismissed.mock.calls.length]).toEqual([0, 1]);
  await button('Beneath').click({ position: { x: 4, y: 30 } });
  expect(beneath).toHaveBeenCalledOnce();
});

test('screen readers reach only the topmost window, and still announce notices', async () => {
  const app = (windows: readonly string[], notice: string | null) => (
    <View>
      <Pressable role="button">
        <Text>Call</Text>
      </Pressable>
      <NoticeLine notice={notice} place={{ top: 20 }} onDismiss={() => {}} />
      {windows.map((name) => (
        <BottomSheet key={name} onClose={() => {}}>
          <Pressable role="button">
            <Text>{name}</Text>
          </Pressable>
        </BottomSheet>
      ))}
    </View>
  );
  const reached = () =>
    page
      .getByRole('button')
      .elements()
      .map((it) => it.textContent);
  const { rerender } = await render(app([], null));
  for (const open of [['One'], ['One', 'Two'], ['Two'], ['Two', 'Three'], ['Two']]) {
    await rerender(app(open, null));
    await expect.poll(reached).toEqual(open.slice(-1));
  }
  await rerender(app(['Two'], 'Ann has left'));
  const said = () => document.querySelector('body > [aria-live]:not([aria-hidden])')?.textContent;
  await expect.poll(said).toContain('Ann has left');
  await rerender(app([], null));
  await expect.poll(reached).toEqual(['Call']);
});

test('a notice is visible once, in the topmost sheet', async () => {
  const shown = { notice: createStore<string | null>('Ann has left'), dismiss: () => {} };
  const app = (sheets: readonly string[]) => (
    <ShownNoticeContext value={shown}>
      <AppNotice />
      {sheets.map((name) => (
        <BottomSheet key={name} accessibilityLabel={name} onClose={() => {}} />
      ))}
    </ShownNoticeContext>
  );
  const { rerender } = await render(app([]));
  const seenIn = () =>
    page
      .getByText('Ann has left')
      .elements()
      .filter((line) => line.checkVisibility({ opacityProperty: true }))
      .map((line) => line.closest('[role=dialog]')?.ariaLabel ?? 'app');
  for (const open of [[], ['One'], ['One', 'Two'], ['One'], []]) {
    await rerender(app(open));
    await expect.poll(seenIn).toEqual([open.at(-1) ?? 'app']);
  }
});

test('a tap on a notice leaves the keyboard open', async () => {
  await render(
    <View style={{ height: 200 }}>
      <TextInput autoFocus aria-label="Text" />
      <NoticeLine notice="Ben has left" place={{ top: 80 }} onDismiss={() => {}} />
    </View>,
  );
  await expect.element(page.getByLabelText('Text')).toHaveFocus();
  await page.getByText('Ben has left').click();
  await expect.element(page.getByLabelText('Text')).toHaveFocus();
});

test('a sheet slides in, unless the person prefers reduced motion', async () => {
  const phone = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  const slides = async (wish: string) => {
    await phone.send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-reduced-motion', value: wish }],
    });
    const { unmount } = await render(
      <BottomSheet onClose={() => {}}>
        <Text>Choices</Text>
      </BottomSheet>,
    );
    const panel = page.getByText('Choices').element().parentElement!;
    const { animationName } = getComputedStyle(panel);
    await unmount();
    return animationName !== 'none';
  };
  expect([await slides('reduce'), await slides('no-preference')]).toEqual([false, true]);
});

test('an alert shows all its buttons', async () => {
  await render(<AlertHost />);
  showAlert(
    'How long?',
    '',
    ['A day', 'A week', 'A month', 'Cancel'].map((text) => ({ text })),
  );
  await button('Cancel').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('an alert stays above a sheet that opens later', async () => {
  const screen = await render(<AlertHost />);
  showAlert('Call ended');
  await expect.element(page.getByText('Call ended')).toBeVisible();
  await screen.rerender(
    <>
      <AlertHost />
      <BottomSheet onClose={() => {}}>
        <Text>Sheet</Text>
      </BottomSheet>
    </>,
  );
  // A covered button couldn't be clicked.
  await button('OK').click();
  await expect.element(page.getByText('Call ended')).not.toBeInTheDocument();
});

test('a sheet that opens beneath a call waits until it ends, and the call’s own sheets open at once', async () => {
  const sheet = (name: string) => (
    <BottomSheet accessibilityLabel={name} onClose={() => {}}>
      <Text>{name}</Text>
    </BottomSheet>
  );
  const app = (ofApp: readonly string[], call: boolean) => (
    <>
      {ofApp.map((name) => (
        <View key={name}>{sheet(name)}</View>
      ))}
      {call && <OverApp>{sheet('Tile')}</OverApp>}
    </>
  );
  const { rerender } = await render(app(['Early'], false));
  await rerender(app(['Early'], true));
  await rerender(app(['Early', 'Late'], true));
  const open = () => [...document.querySelectorAll('[aria-modal=true]')].map((it) => it.ariaLabel);
  await expect.poll(open).toEqual(['Early', 'Tile']);
  await rerender(app(['Early', 'Late'], false));
  await expect.poll(open).toEqual(['Early', 'Late']);
});
