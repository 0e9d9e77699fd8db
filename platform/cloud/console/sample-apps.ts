export interface ConsoleApp {
  id: string;
  name: string;
  description: string;
  mode: 'chat' | 'agent-chat' | 'workflow';
  icon_type: 'emoji';
  icon: string;
  icon_background: string;
}

/**
 * What every user of the console has published. An app's id is also the code of its web page.
 * The icons are ones that a machine without an emoji font can draw too.
 */
export const SAMPLE_APPS: ConsoleApp[] = [
  app('handbook', '员工手册问答', '回答关于假期、报销和办公流程的问题。', 'chat', '⚖', '#E0F2FE'),
  app('market-watch', '市场观察员', '收集行业动态，整理成每日简报。', 'agent-chat', '☀', '#EDE9FE'),
  app('invoices', '发票整理', '从发票中提取抬头、金额和日期，汇总成表格。', 'workflow', '✉', '#FEF3C7'),
];

function app(
  id: string,
  name: string,
  description: string,
  mode: ConsoleApp['mode'],
  icon: string,
  background: string,
): ConsoleApp {
  return { id, name: `${name}（示例）`, description, mode, icon_type: 'emoji', icon, icon_background: background };
}
