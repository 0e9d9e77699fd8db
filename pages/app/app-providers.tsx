import type { ReactNode } from 'react';
import { FileProvider } from '../classic-chat/attachments/file-provider.tsx';
import { ConversationProvider } from '../classic-chat/history/conversation-provider.tsx';
import { ResearchProvider } from '../classic-chat/sources/research-provider.tsx';
import { ChatProvider } from '../classic-chat/state/chat-provider.tsx';
import { McpProvider } from '../extensions/mcp/plaza/mcp-provider.tsx';
import { AppLinkProvider } from '../shell/state/app-links.tsx';
import { FileOpsProvider } from '../shell/state/file-ops-provider.tsx';
import { LanguageProvider } from '../shell/state/language-provider.tsx';
import { LoginOpenProvider } from '../shell/state/layout-state.tsx';
import { UserProvider } from '../shell/state/user-provider.tsx';
import { ActivityProvider } from '../work-area/activity/activity-provider.tsx';
import { AnalyticsRouteTracker } from './analytics-route-tracker.tsx';
import { HaldenProvider } from './service/agent-service-provider.tsx';

/**
 * The state that exists as long as the page, with or without a signed-in user. A provider may use the router's hooks and
 * those of the providers around it. All of this is loaded before the login view shows, so none of it may import the kit.
 */
export function AppProviders({ children }: { children: ReactNode }) {
  return (
    <LanguageProvider>
      <LoginOpenProvider>
        <UserProvider>
          <HaldenProvider>
            <ActivityProvider>
              <AnalyticsRouteTracker />
              <FileProvider>
                <FileOpsProvider>
                  <AppLinkProvider>
                    <McpProvider>
                      <ConversationProvider>
                        <ChatProvider>
                          <ResearchProvider>{children}</ResearchProvider>
                        </ChatProvider>
                      </ConversationProvider>
                    </McpProvider>
                  </AppLinkProvider>
                </FileOpsProvider>
              </FileProvider>
            </ActivityProvider>
          </HaldenProvider>
        </UserProvider>
      </LoginOpenProvider>
    </LanguageProvider>
  );
}
