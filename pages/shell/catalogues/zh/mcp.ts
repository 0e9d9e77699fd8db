/**
 * Chinese texts for adding, browsing and configuring MCP servers. They sit at `zh.mcp`, apart from
 * `zh.halden.mcp`.
 */
export const mcp = {
  enterName: '请输入MCP名称',
  installing: '正在安装MCP',
  addServer: '添加MCP Server',
  settings: '设置',
  noInstalled: '暂时没有安装MCP Server',
  from: '来自',
  detail: '详情',
  plaza: 'MCP广场',
  myMcp: '我的MCP',
  localFilePath: '本地文件路径',
  configContent: '配置内容',
  ignoreFailed: '忽略失败',
} as const;
