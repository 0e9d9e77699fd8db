/*
 * Supplies ready-made scheduled jobs and turns a chosen one into prompt text. Every template in
 * the list passes through withOutputField, which gives it its one form field, the output path.
 * Placeholders are filled in two stages: renderCronTemplate inserts field values such as
 * outputPath, while dates and times stay in the text for the agent. That is why a prompt must
 * itself explain each date or time placeholder that it or its path uses.
 */
import type { CronTemplate } from '@velmor/shared/actions/cron';

/** The agent fills these in when the job runs. */
const RUN_TIME_PLACEHOLDERS = ['date', 'yearWeek', 'tomorrow', 'ts'];

/**
 * The braces must survive rendering, since this sentence tells the agent which text to replace.
 */
const TODAY = '请按系统时间把 {{date}} 替换为今天的日期（YYYY-MM-DD）。';
const THIS_WEEK = '请按系统时间把 {{yearWeek}} 替换为年份、“-W”和周数（如 2026-W17）。';

/**
 * Ids must be unique, as the lookup returns the first match. In build-health, {{ts}} becomes part
 * of a file name, so its format has hyphens where the check-in heading has a colon, which Windows
 * forbids in file names.
 */
export const cronTemplates: CronTemplate[] = [
  withOutputField({
    id: 'daily-planning',
    name: '每日规划',
    description: '工作日早上 8:30 生成当日计划',
    icon: 'CalendarDays',
    defaultCron: '30 8 * * 1-5',
    defaultOutputPath: 'plans/日报-{{date}}.md',
    promptTemplate: `阅读工作区的待办文件、待办目录和昨天遗留的事项，整理今天的计划并**写入** {{outputPath}}：列出最重要的三件事、被阻塞的事项和一条跟进提醒。${TODAY}如果文件已存在，请合并内容，不要覆盖。`,
  }),
  withOutputField({
    id: 'inbox-zero',
    name: '收件箱清零',
    description: '工作日 17:30 整理未读消息并起草回复',
    icon: 'Inbox',
    defaultCron: '30 17 * * 1-5',
    defaultOutputPath: 'inbox/回复草稿-{{date}}.md',
    promptTemplate: `查看 inbox 目录下的未读消息和未回复的邮件，按紧急程度排序后**写入** {{outputPath}}：每条一段，包含摘要、优先级（P0、P1 或 P2）和建议的回复，并在文件开头列出索引。${TODAY}`,
  }),
  withOutputField({
    id: 'meeting-prep',
    name: '会前准备',
    description: '工作日 18:00 为明日会议准备简报',
    icon: 'Users',
    defaultCron: '0 18 * * 1-5',
    defaultOutputPath: 'meetings/{{tomorrow}}-brief.md',
    promptTemplate:
      '读取明天的日程（calendar.md 文件或 MCP 日历工具），**生成** {{outputPath}}：每场会议一份简报，包含背景资料链接、三个要点和两个待决策的问题。请按系统时间把 {{tomorrow}} 替换为明天的日期（YYYY-MM-DD）。如果明天没有会议，也生成该文件并注明。',
  }),
  withOutputField({
    id: 'weekly-wins',
    name: '周报',
    description: '周五 16:00 起草本周周报',
    icon: 'TrendingUp',
    defaultCron: '0 16 * * 5',
    defaultOutputPath: 'reports/周报-{{yearWeek}}.md',
    promptTemplate: `根据本周一以来的版本控制日志、每日计划和有变动的决策记录，起草周报并**写入** {{outputPath}}：分为 Wins、Blockers 和 Next week 三节，用平实的陈述句，可以直接粘贴到团队群里。${THIS_WEEK}`,
  }),
  withOutputField({
    id: 'learning-digest',
    name: '学习摘要',
    description: '周日 10:00 汇总本周学习内容',
    icon: 'BookOpen',
    defaultCron: '0 10 * * 0',
    defaultOutputPath: 'learning/digest-{{yearWeek}}.md',
    promptTemplate: `汇总本周新增的学习笔记和书签，**生成** {{outputPath}}：分为主要收获、延伸阅读和下周实践三节，每一条都附上来源链接。${THIS_WEEK}`,
  }),
  withOutputField({
    id: 'habit-checkin',
    name: '进度打卡',
    description: '每 6 小时追加一条进度记录',
    icon: 'CheckCircle2',
    defaultCron: '0 */6 * * *',
    defaultOutputPath: 'progress/checkins.md',
    promptTemplate:
      '阅读 {{outputPath}} 中最近的三条打卡记录，然后在末尾**追加**一条：以 {{ts}} 作为二级标题，下面用三行列表写明已完成的事、当前的阻塞和下一步。请按系统时间把 {{ts}} 替换为当前时间（YYYY-MM-DD HH:mm）。',
  }),
  withOutputField(
    {
      id: 'build-health',
      name: '构建健康巡检',
      description: '工作时段每 30 分钟巡检，失败才通知',
      icon: 'Activity',
      defaultCron: '*/30 9-19 * * 1-5',
      defaultOutputPath: 'alerts/build-{{ts}}.md',
      promptTemplate:
        '如果工作区有类型检查、lint 和测试脚本，请运行它们，否则读取最近一次 CI 工作流的结果。全部通过时直接结束，不要创建任何文件。有任何失败时**写入** {{outputPath}}：失败的命令、退出码、前 50 行错误输出，最后给出修复建议。请按系统时间把 {{ts}} 替换为当前时间（YYYY-MM-DD-HH-mm）。',
    },
    '失败时的报警文件路径',
  ),
];

export function findCronTemplate(id: string): CronTemplate | undefined {
  return cronTemplates.find((template) => template.id === id);
}

/** A placeholder without a field remains in the text. */
export function renderCronTemplate(template: CronTemplate, fields: Record<string, unknown>) {
  const render = (text: string) =>
    text.replace(/\{\{(\w+)\}\}/g, (placeholder, word: string) => {
      // Values are untyped, so anything but a string leaves the placeholder standing. An empty
      // string does replace it.
      const value = fields[word];
      return typeof value === 'string' && !RUN_TIME_PLACEHOLDERS.includes(word) ? value : placeholder;
    });
  return { prompt: render(template.promptTemplate), outputPath: render(template.defaultOutputPath) || undefined };
}

function withOutputField(template: Omit<CronTemplate, 'fields'>, label = '产出路径'): CronTemplate {
  // The key must match {{outputPath}} in the prompts, or the path would never be inserted.
  return { ...template, fields: [{ key: 'outputPath', label, default: template.defaultOutputPath, required: true }] };
}
