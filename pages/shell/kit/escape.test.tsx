/*
 * Opens five layers one after another, two plain views, two nested dialogs and a question, and
 * checks that each Escape closes only the newest. Rendering fills the opening record with one
 * opener per layer, and closing a layer adds its name to the closed list, so the test drives and
 * observes the tree from outside. The second case hides and shows the tree through Activity first,
 * which runs the effects again while the state stays.
 */
import { act, cleanup, render, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { Activity, useState } from 'react';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { useConfirm } from './confirm.tsx';
import { Dialog } from './dialog.tsx';
import { useEscape } from './escape.ts';
import { KitProvider } from './kit-provider.tsx';

afterEach(cleanup);
// In tests, the kit gives all its dialogs the same id, and then closes only one of them.
beforeAll(() => void vi.stubEnv('NODE_ENV', 'production'));
afterAll(() => vi.unstubAllEnvs());

/**
 * In the order of opening: settings must come before key, whose dialog is drawn inside it.
 */
const LAYERS = ['page', 'form', 'settings', 'key', 'question'] as const;
const opening: Partial<Record<(typeof LAYERS)[number], () => void>> = {};
const closed: string[] = [];

function useLayer(name: (typeof LAYERS)[number]) {
  const [open, setOpen] = useState(false);
  opening[name] = () => setOpen(true);
  const close = () => {
    closed.push(name);
    setOpen(false);
  };
  return [open, close] as const;
}

function Page() {
  useEscape(...useLayer('page'));
  return <Form />;
}

function Form() {
  useEscape(...useLayer('form'));
  const [settingsOpen, closeSettings] = useLayer('settings');
  const [keyOpen, closeKey] = useLayer('key');
  const confirm = useConfirm();
  const onCancel = () => closed.push('question');
  opening.question = () => confirm({ title: 'Discard?', onConfirm: async () => true, onCancel });
  if (!settingsOpen) return null;
  return (
    <Dialog title="Settings" width={400} onDismiss={closeSettings}>
      {keyOpen && (
        <Dialog title="Key" width={300} onDismiss={closeKey}>
          A key
        </Dialog>
      )}
    </Dialog>
  );
}

test.each(['at first', 'after a sign-in'])(
  '%s, Escape closes one layer, the one that was opened last',
  async (when) => {
    // Both cases share this array.
    closed.length = 0;
    const program = (mode: 'hidden' | 'visible') => (
      <Activity mode={mode}>
        <KitProvider>
          <Page />
        </KitProvider>
      </Activity>
    );
    const { rerender } = render(program('visible'));
    // One act per layer, so that each is numbered before the next one opens.
    for (const name of LAYERS) await act(async () => opening[name]?.());
    if (when !== 'at first') {
      await act(async () => rerender(program('hidden')));
      await act(async () => rerender(program('visible')));
    }

    for (const [index] of LAYERS.entries()) {
      await userEvent.keyboard('{Escape}');
      // After the second press, for example, the list must be question, key.
      expect(closed).toEqual(LAYERS.toReversed().slice(0, index + 1));
      // Page and form draw no dialog, so the count goes 2, 1, 0, 0, 0.
      await waitFor(() => expect(document.querySelectorAll('[role=dialog]')).toHaveLength(Math.max(0, 2 - index)));
    }
  },
);
