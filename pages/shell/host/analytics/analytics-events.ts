/*
 * Turns user actions into analytics reports. `entry` builds one recording function per event,
 * `analyticsEvents` groups these by area, and `VIEW_EVENTS` gives views a smaller set with plain
 * parameters. Each call ends in `trackEvent`.
 */
import type { AnalyticsProperties } from './analytics-filters.ts';
import { trackEvent } from './tracker-client.ts';

/**
 * The time is taken when the event is recorded, not when the entry is built. Later spreads win, so
 * `extra` can replace even the label or the timestamp, while `defaults` cannot change the
 * timestamp.
 */
const entry =
  (name: string, label: string, action: string, defaults?: AnalyticsProperties) => (extra?: AnalyticsProperties) =>
    trackEvent(name, { event_name: label, action, ...defaults, timestamp: new Date().toISOString(), ...extra });

/** Every named event of the views. A caller's properties replace the defaults. @public */
export const analyticsEvents = {
  chat: {
    newChat: entry('chat_new', '对话新对话', '点击新对话按钮'),
    sendMessage: entry('chat_send', '对话发送消息', '输入框发送消息'),
    // The name depends on the argument, so the entry is built and called at once: "Search" reports
    // `chat_tool_search`, with `tool_name` still "Search".
    selectTool: (tool: string, extra?: AnalyticsProperties) =>
      entry(`chat_tool_${tool.toLowerCase()}`, `对话选择工具-${tool}`, '具体到某个工具', { tool_name: tool })(extra),
    uploadFile: entry('chat_upload', '对话文件上传', '选择文件上传'),
    enterThought: entry('chat_thought', '对话已思考', '进入已思考状态'),
    regenerate: entry('chat_regenerate', '对话重新生成', '重新生成内容'),
    clickSearchItem: entry('chat_search_item', '对话搜索列表项', '搜索结果点击'),
    likeMessage: entry('chat_like', '对话点赞', '点赞内容'),
    deepResearch: entry('chat_research', '对话深度研究', '点击深度研究'),
    clickReference: entry('chat_reference', '对话引用', '点击引用'),
    viewSummary: entry('chat_summary', '对话要点', '点击要点'),
  },
  client: { downloadDesktop: entry('client_download', '客户端下载桌面客户端', '下载按钮') },
  ui: {
    closeSidebar: entry('ui_sidebar_close', '界面合上侧边栏', '关闭侧边栏', { sidebar_state: 'closed' }),
    openSidebar: entry('ui_sidebar_open', '界面展开侧边栏', '打开侧边栏', { sidebar_state: 'open' }),
  },
};

const { chat, ui } = analyticsEvents;

const VIEW_EVENTS = {
  ui: { closeSidebar: () => ui.closeSidebar(), openSidebar: () => ui.openSidebar() },
  chat: {
    // Takes no parameters, so a click event passed by a handler is not reported as properties.
    newChat: () => chat.newChat(),
    enterThought: (chatId?: string) => chat.enterThought({ chat_id: chatId }),
    sendMessage: (messageType: string, chatId?: string) =>
      chat.sendMessage({ message_type: messageType, chat_id: chatId }),
    regenerate: (chatId?: string) => chat.regenerate({ chat_id: chatId }),
  },
};

/** The events that views record. The operations never change. */
export function useAnalyticsEvents(): typeof VIEW_EVENTS {
  // Returns the same module constant on each call, so its identity is stable across renders.
  return VIEW_EVENTS;
}
