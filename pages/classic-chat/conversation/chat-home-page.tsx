/*
 * Lays out the page on which a conversation begins, with the composer in the middle and the
 * attachment preview beside it. A question goes from the composer to `saveChat` together with its
 * type. A type set by the composer wins; otherwise the enabled MCP entries and linked apps decide.
 */
import { QuestionType } from '@velmor/shared/actions/cloud-chat';
import { useMcp } from '../../extensions/mcp/plaza/mcp-provider.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { useAppLinkContext } from '../../shell/state/app-links.tsx';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { AttachmentPreviewPanel } from '../attachments/attachment-preview-panel.tsx';
import { useFileContext } from '../attachments/file-provider.tsx';
import { ChatComposer } from '../composer/chat-composer.tsx';
import { useChatContext } from '../state/chat-provider.tsx';
import { useClosePanels } from './close-panels.ts';

/** The start page of the chat mode. */
export function ChatHomePage() {
  const { smallScreen } = useLayout();
  const { myMcpList } = useMcp();
  const { apps } = useAppLinkContext();
  const { showPreview } = useFileContext();
  const saveChat = useChatContext(({ saveChat }) => saveChat);

  useClosePanels(0);

  // MCP comes first: with one entry of each kind enabled, the result is `QuestionType.mcp`. It
  // runs as a default value, so the lists are examined when a question is asked without a type of
  // its own.
  const chosenType = () => {
    if (myMcpList.some(isEnabled)) return QuestionType.mcp;
    return apps.some(isEnabled) ? QuestionType.linkedApp : undefined;
  };
  return (
    <div className="relative flex h-full">
      <div className="flex min-w-0 flex-1 flex-col justify-center overflow-y-auto pb-24">
        <div className={cn('mx-auto w-full max-w-240', smallScreen ? 'px-4' : 'px-11')}>
          <ChatComposer
            showWelcome
            onAsk={(question, questionType = chosenType()) => saveChat(question, { questionType })}
          />
        </div>
      </div>
      <AttachmentPreviewPanel showPreview={showPreview} />
    </div>
  );
}

/** In spite of the field's name, the services set `disabled` to the text "enabled" for an entry that is switched on. */
function isEnabled({ disabled }: { disabled?: unknown }): boolean {
  // The strict comparison makes a missing field, or a boolean, count as switched off.
  return disabled === 'enabled';
}
