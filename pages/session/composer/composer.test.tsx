import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenStore, useHalden } from '../../shell/state/halden-context.ts';
import { installTestHost } from '../../shell/testing/test-host.ts';
import { SidebarNavigation } from '../../work-area/sidebar/sidebar-navigation.ts';
import { createMentionChip } from '../editor/chips.ts';
import { KeptDrafts } from '../editor/kept-drafts.ts';
import { Composer } from './composer.tsx';

// jsdom has no layout.
vi.mock('./toolbar-fit.ts', () => ({ keepToolbarFitted() {} }));
afterEach(cleanup);

const drafts = new KeptDrafts();

function SelectedComposer() {
  const key = useHalden(({ selectedSessionId }) => selectedSessionId ?? '');
  return <Composer key={key} draftKey={key} drafts={drafts} onSend={() => {}} showWorkspaceSelector={false} />;
}

test('"new task" removes the skills from the text for a new task, and none from the draft of the open session', () => {
  installTestHost();
  const values = createStore((set) => ({
    workspaces: [],
    selectedWsId: 'ws',
    selectedSessionId: 'ses',
    setSelectedSessionId: (selectedSessionId: string | null) => set({ selectedSessionId }),
  }));
  const store = values as HaldenStore;
  const { setSelectedSessionId } = store.getState();
  render(
    <KitProvider>
      <HaldenContext value={store}>
        <SelectedComposer />
      </HaldenContext>
    </KitProvider>,
  );
  const field = () => screen.getByRole('textbox');
  const addSkill = () => field().append(createMentionChip('slash', 'weekly', 'weekly'));
  const startNewTask = () => act(() => new SidebarNavigation(store, async () => true).newTask('ws'));

  addSkill();
  startNewTask();
  expect(field().textContent).toBe('');
  addSkill();
  startNewTask();
  expect(field().textContent).toBe('');
  act(() => setSelectedSessionId('ses'));
  expect(field().textContent).toContain('/weekly');
});
