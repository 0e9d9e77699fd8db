/*
 * Switches between the plaza and the user's own list. Only the chosen view is mounted, so a change
 * of tab drops the local state of the other one, while the lists in the provider remain.
 */
import { Segmented } from 'antd';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { McpPlaza } from './plaza/mcp-plaza.tsx';
import { MyMcpList } from './plaza/my-mcp-list.tsx';

/** The MCP market of the chat mode. It shows whatever the lists of `McpProvider` hold. */
export function McpMarketPage() {
  const { t } = useTranslation();
  // The values of the options below are these same two strings, so `setTab` can take the change
  // directly.
  const [tab, setTab] = useState<'market' | 'myMcp'>('market');
  return (
    <div className="mx-auto flex h-full w-full max-w-4xl flex-col px-4 sm:px-6.5">
      <div className="flex shrink-0 pb-3">
        <Segmented
          className="no-drag"
          tabIndex={-1}
          value={tab}
          options={[
            { value: 'market', label: t('mcp.plaza') },
            { value: 'myMcp', label: t('mcp.myMcp') },
          ]}
          onChange={setTab}
        />
      </div>
      {tab === 'market' ? <McpPlaza /> : <MyMcpList />}
    </div>
  );
}
