import { useEffect, useEffectEvent } from 'react';
import { useFileContext } from '../attachments/file-provider.tsx';
import { useResearchContext } from '../sources/research-provider.tsx';

/** Closes the sources and the preview of the conversation that the user has left. @param conversationId 0 for none. */
export function useClosePanels(conversationId: number): void {
  const { handlePreviewClose } = useFileContext();
  const { setIsOpenKeyPoints } = useResearchContext();
  const close = useEffectEvent(() => {
    setIsOpenKeyPoints(false);
    handlePreviewClose();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation is the reason to close them.
  useEffect(() => close(), [conversationId]);
}
