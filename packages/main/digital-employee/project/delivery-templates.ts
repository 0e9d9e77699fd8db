import type { DeliveryMode, DeliverySection } from '@velmor/shared/digital-employee/delivery';
import type { WorkItemDetail } from '@velmor/shared/digital-employee/work-item';

/** What a finished run delivered. The message of a blocked one is for the user. */
export type DeliveryClassification = { kind: 'CODE' } | { kind: 'REPORT' } | { kind: 'BLOCKED'; message: string };

/** What the report on one kind of task must contain. */
export interface DeliveryTemplate {
  key: string;
  label: string;
  requiredSections: DeliverySection[];
}

interface RunResult {
  deliveryMode: DeliveryMode;
  /** The worktree has no uncommitted change. */
  clean: boolean;
  /** The commit that the run started from. */
  baseCommit?: string;
  currentCommit: string;
}

const GENERIC: DeliveryTemplate = { key: 'generic', label: '任务交付', requiredSections: ['solution'] };
const RESEARCH: DeliveryTemplate = { key: 'research', label: '调研分析', requiredSections: ['problem', 'solution'] };

const TEMPLATES_BY_TYPE: { types: string[]; template: DeliveryTemplate }[] = [
  {
    types: ['bug', 'bug-fix'],
    template: {
      key: 'bug-fix',
      label: '问题修复',
      requiredSections: ['problem', 'rootCause', 'solution', 'testResult'],
    },
  },
  {
    types: ['requirement', 'feature', 'development'],
    template: { key: 'feature', label: '功能交付', requiredSections: ['problem', 'solution', 'testResult'] },
  },
  {
    types: ['test', 'qa', 'verification'],
    template: { key: 'test', label: '测试验证', requiredSections: ['problem', 'testResult'] },
  },
  {
    types: ['release', 'publish', 'deployment'],
    template: { key: 'release', label: '版本发布', requiredSections: ['solution', 'testResult'] },
  },
];

const SECTION_NAMES: Record<DeliverySection, string> = {
  problem: '问题',
  rootCause: '问题定位/根因',
  solution: '解决方案',
  testResult: '验证结果',
};

const MODE_INSTRUCTIONS: Record<DeliveryMode, string> = {
  AUTO: '交付方式：自动处理。请根据任务意图决定仅调研还是修改代码；需要修改时完成测试并创建本地提交。不要推送分支或创建 MR，Velmor将在会话结束后根据实际产物统一处理。',
  RESEARCH: '交付方式：仅调研。请只分析并输出结论，不要修改文件、提交代码、推送分支或创建 MR。',
  CODE: '交付方式：代码交付。请完成修改、测试并创建本地提交；不要推送分支或创建 MR，Velmor将在会话结束后统一处理。',
};

/** For runs without a worktree of their own, which would commit to the user's branch, with whatever the user has staged. */
const WORKSPACE_INSTRUCTIONS: Record<DeliveryMode, string> = {
  AUTO: '交付方式：自动处理。请根据任务意图决定仅调研还是修改文件；需要修改时完成测试。',
  RESEARCH: '交付方式：仅调研。请只分析并输出结论，不要修改文件。',
  CODE: '交付方式：代码交付。请完成修改和测试。',
};
const NO_COMMIT =
  '任务直接在用户的项目目录中执行，没有独立的 Worktree 和分支：修改保留在文件中即可，不要暂存或提交，不要切换分支，不要推送或创建 MR。技能中与此不同的要求不适用于本任务。';

/** Judges a run by the state that it left its worktree in. */
export function classifyDelivery({
  deliveryMode,
  clean,
  baseCommit,
  currentCommit,
}: RunResult): DeliveryClassification {
  if (!clean) return blocked('任务 Worktree 仍有未提交修改');
  if (!baseCommit) return blocked('任务缺少基线提交，无法判断交付结果');
  if (currentCommit !== baseCommit) {
    return deliveryMode === 'RESEARCH' ? blocked('仅调研任务不应产生代码提交') : { kind: 'CODE' };
  }
  return deliveryMode === 'CODE' ? blocked('代码交付任务没有产生新提交') : { kind: 'REPORT' };
}

/** The line of the prompt that says how to deliver. */
export function deliveryModeInstruction(mode: DeliveryMode, executionMode?: WorkItemDetail['executionMode']): string {
  if (executionMode === 'workspace') return (WORKSPACE_INSTRUCTIONS[mode] ?? WORKSPACE_INSTRUCTIONS.AUTO) + NO_COMMIT;
  return MODE_INSTRUCTIONS[mode] ?? MODE_INSTRUCTIONS.AUTO;
}

export function deliveryTemplateFor(type: string, mode: DeliveryMode): DeliveryTemplate {
  if (mode === 'RESEARCH') return RESEARCH;
  const wanted = type.trim().toLowerCase();
  return TEMPLATES_BY_TYPE.find(({ types }) => types.includes(wanted))?.template ?? GENERIC;
}

/** The part of the prompt that says what the final answer must contain. */
export function deliveryTemplateInstructions(
  type: string,
  mode: DeliveryMode,
  executionMode?: WorkItemDetail['executionMode'],
): string {
  const { label, requiredSections } = deliveryTemplateFor(type, mode);
  const names = requiredSections.map((section) => SECTION_NAMES[section]).join('、');
  const commitRule = mode === 'RESEARCH' || executionMode === 'workspace' ? '' : '有真实代码提交时补充“提交 SHA”。';
  return [
    `交付模板：${label}。`,
    `最终回复必须包含：${names}。${commitRule}`,
    '交付记录会按任务类型自动整理；只有需要用户查看、下载或继续编辑的文件才调用 velmor-artifacts_present_files，第一项放最重要的文件。',
  ].join('');
}

function blocked(message: string): DeliveryClassification {
  return { kind: 'BLOCKED', message };
}
