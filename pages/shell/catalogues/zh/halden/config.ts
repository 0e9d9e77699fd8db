/**
 * Chinese texts of the project configuration editor. Saving and reloading the engine are separate
 * steps, and `changedDescription` warns that saving over somebody else's change cannot be undone.
 */
export const config = {
  title: '项目配置',
  description: '编辑当前工作区的 .zarn/zarn.jsonc。保存后需要重载引擎以应用更改。',
  reload: '重载',
  save: '保存',
  saved: '已保存到当前工作区 .zarn/zarn.jsonc，请按需重载引擎',
  readFailed: '读取失败',
  repeatedKey: '“{{key}}”在同一层出现了两次，只有最后一个会生效。请合并为一个。',
  folderMissing: '找不到项目文件夹 {{folder}}。请连接它所在的磁盘，或恢复文件夹的名称，然后重试。',
  jsonInvalid: 'JSON 无效: {{msg}}',
  unsaved: '未保存',
  changedTitle: '配置文件已被修改',
  changedDescription:
    '加载后，.zarn/zarn.jsonc 已被 Agent 或其他程序修改。继续保存会用你的文本覆盖这些修改，且无法恢复。',
  replace: '覆盖',
} as const;
