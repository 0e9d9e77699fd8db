export const config = {
  title: '项目配置',
  description: '编辑当前工作区的 .zarn/zarn.jsonc。保存后需要重载引擎以应用更改。',
  reload: '重载',
  save: '保存',
  saved: '已保存到当前工作区 .zarn/zarn.jsonc，请按需重载引擎',
  readFailed: '读取失败',
  folderMissing: '找不到项目文件夹 {{folder}}。请连接它所在的磁盘，或恢复文件夹的名称，然后重试。',
  jsonInvalid: 'JSON 无效: {{msg}}',
  unsaved: '未保存',
} as const;
