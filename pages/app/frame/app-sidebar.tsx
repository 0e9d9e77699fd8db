import { Search } from 'lucide-react';
import { useState } from 'react';
import { confirmLeaveWhileRecording } from '../../classic-chat/dictation/active-recorder.ts';
import { ConversationHistory } from '../../classic-chat/history/conversation-history.tsx';
import { useConversation } from '../../classic-chat/history/conversation-provider.tsx';
import { UserInfo } from '../../settings/account/user-info.tsx';
import { UpdateButton } from '../../settings/updates/update-button.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { useEverTrue } from '../../shell/base/ever-true.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { WorkSidebar } from '../../work-area/sidebar/work-sidebar.tsx';
import { ModeSwitch } from './mode-switch.tsx';
import { SidebarResizeHandle } from './sidebar-resize-handle.tsx';

/** The frame's left column. In a narrow window it covers the content instead of taking space from it. */
export function AppSidebar() {
  const { t } = useTranslation();
  const { appMode, smallScreen, sideOpen, sidebarWidth } = useLayout();
  const { hasClient, hasWorkspaces } = useHalden(({ client, workspaces }) => ({
    hasClient: client !== null,
    hasWorkspaces: workspaces.length > 0,
  }));
  const inWorkMode = appMode === 'work';
  const workMounted = useEverTrue(inWorkMode);
  const [sessionSearchOpen, setSessionSearchOpen] = useState(false);
  if (sessionSearchOpen && (!inWorkMode || !hasClient)) setSessionSearchOpen(false);

  return (
    <aside
      hidden={!sideOpen}
      className={cn(
        'flex shrink-0 flex-col border-line border-r bg-frame',
        smallScreen ? 'absolute inset-y-0 left-0 z-20 max-w-full shadow-floating' : 'relative',
      )}
      style={{ width: sidebarWidth }}
    >
      {/* The collapse button at its left belongs to the frame, since it also opens the sidebar again. */}
      <div className="drag flex h-14 shrink-0 items-center justify-end px-2">
        {inWorkMode && (
          <IconButton
            title={t('halden.sessionSearch.title')}
            disabled={!hasClient || !hasWorkspaces}
            onClick={() => setSessionSearchOpen(true)}
          >
            <Search />
          </IconButton>
        )}
      </div>
      <div className="mx-3 border-line border-b pb-3">
        <ModeSwitch />
      </div>
      {workMounted && (
        // Hidden instead of unmounted, so that expanded projects stay expanded.
        <div hidden={!inWorkMode} className="flex min-h-0 flex-1 flex-col">
          <WorkSidebar
            sessionSearchOpen={sessionSearchOpen}
            onCloseSessionSearch={() => setSessionSearchOpen(false)}
            confirmLeaveWhileRecording={confirmLeaveWhileRecording}
          />
        </div>
      )}
      {!inWorkMode && <ChatHistory />}
      {/* A long label puts the update button on a line of its own, where it takes the whole width. */}
      <div className="flex min-h-16 shrink-0 flex-wrap items-center gap-x-2 gap-y-1 border-line border-t px-2 py-[11px]">
        <UserInfo />
        <div className="shrink-0 grow empty:hidden">
          <UpdateButton />
        </div>
      </div>
      {!smallScreen && <SidebarResizeHandle />}
    </aside>
  );
}

function ChatHistory() {
  return <ConversationHistory source={useConversation()} />;
}
