import type { ClassicMcpItem } from '@velmor/shared/actions/mcp';
import { createContext, type ReactNode, useMemo, useState } from 'react';
import { useProvided } from '../../../shell/state/provided.ts';
import { mcpClient } from '../../model/mcp/mcp-client.ts';

interface ClassicMcpCategory {
  category: string;
  children: ClassicMcpItem[];
}

/** A refused request leaves the state as it was. */
interface McpState {
  /** The plaza, flat and by category. No service supplies it, so both are empty. */
  mcpList: ClassicMcpItem[];
  categoryList: ClassicMcpCategory[];
  myMcpList: ClassicMcpItem[];
  mcpSetting: object;
  updateMyMcpList(): Promise<void>;
  updateMcpSetting(): Promise<void>;
  /** `status` is the new value of `disabled`. */
  updateAllMcpStatus(status: boolean): Promise<void>;
  updateMcpStatus(mcpId: string, status: boolean): Promise<void>;
}

export const McpContext = createContext<McpState | null>(null);

/** The MCP lists of the chat mode. It loads nothing by itself. Part of the first load: it may not import the kit. */
export function McpProvider({ children }: { children: ReactNode }) {
  const [myMcpList, setMyMcpList] = useState<ClassicMcpItem[]>([]);
  const [mcpSetting, setMcpSetting] = useState<object>({});

  const operations = useMemo(() => {
    const disable = (disabled: boolean, isMeant: (item: ClassicMcpItem) => boolean) =>
      setMyMcpList((list) => list.map((item) => (isMeant(item) ? { ...item, disabled } : item)));
    return {
      async updateMyMcpList() {
        const { code, data } = await mcpClient.fetchMyMcpList();
        if (code === 0) setMyMcpList(data ?? []);
      },
      async updateMcpSetting() {
        const { code, data } = await mcpClient.fetchMcpSetting();
        if (code === 0) setMcpSetting(data ?? {});
      },
      async updateAllMcpStatus(status: boolean) {
        const { code } = await mcpClient.updateAllMyMcp({ status });
        if (code === 0) disable(status, () => true);
      },
      async updateMcpStatus(mcpId: string, status: boolean) {
        const { code } = await mcpClient.updateMyMcp({ mcpId, status });
        if (code === 0) disable(status, (item) => item.mcpId === mcpId);
      },
    };
  }, []);

  const state = useMemo(
    () => ({ ...operations, mcpList: [], categoryList: [], myMcpList, mcpSetting }),
    [operations, myMcpList, mcpSetting],
  );
  return <McpContext value={state}>{children}</McpContext>;
}

export function useMcp(): McpState {
  return useProvided(McpContext, 'useMcp must be used within a McpProvider');
}
