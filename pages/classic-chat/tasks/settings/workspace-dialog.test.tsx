/*
 * Checks what the workspace dialog sends when the default workspace is saved. Its stored name is
 * `defaultTask`, but the field shows a translated one, and that translation must not be stored by
 * accident.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { KitProvider } from '../../../shell/kit/kit-provider.tsx';
import { LoginOpenProvider } from '../../../shell/state/layout-state.tsx';
import { stubResizeObserver } from '../../../shell/testing/resize-observer.ts';
import { installTestHost, success } from '../../../shell/testing/test-host.ts';
import { WorkspaceDialog } from './workspace-dialog.tsx';

afterEach(cleanup);

// The first case enters just the text the field already shows, so the stored name is sent. The
// second enters a new name with blanks around it, which are trimmed.
test.each([
  ['keeps its name when only its description is changed', '默认工作区', 'defaultTask'],
  ['gets the name that the user enters', ' 日常 ', '日常'],
])('the default workspace %s', async (_, entered, name) => {
  stubResizeObserver();
  const host = installTestHost({ 'work:updateWorkspace': () => success({}) });
  const workspace = { id: 'ws', name: 'defaultTask', path: '/w/defaultTask', isDefault: true };
  render(
    <LoginOpenProvider>
      <KitProvider>
        <WorkspaceDialog workspace={workspace} onClose={() => {}} onChanged={async () => {}} />
      </KitProvider>
    </LoginOpenProvider>,
  );
  const nameField = await screen.findByDisplayValue('默认工作区');
  fireEvent.change(nameField, { target: { value: entered } });
  fireEvent.change(screen.getByLabelText('描述（可选）'), { target: { value: '杂事' } });
  fireEvent.click(screen.getByRole('button', { name: '保存' }));
  // Saving is asynchronous, so the test waits for the single request before it compares the
  // content.
  await waitFor(() => expect(host.got('work:updateWorkspace')).toHaveLength(1));
  expect(host.got('work:updateWorkspace')).toEqual([{ id: 'ws', updates: { name, description: '杂事' } }]);
});
