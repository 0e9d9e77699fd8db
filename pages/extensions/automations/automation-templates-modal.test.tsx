/*
 * Clicks through the built-in templates and checks the presets they hand over: each prompt must
 * contain its preset's output path.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { AutomationTemplatesModal } from './automation-templates-modal.tsx';

test('the prompt of a template names the file that is listed as the output of its job', () => {
  const presets: { prompt?: string; outputPath?: string }[] = [];
  const ignore = () => {};
  render(
    <AutomationTemplatesModal
      open
      onClose={ignore}
      onSelectTemplate={(template) => presets.push(template)}
      onSelectCustom={ignore}
    />,
  );
  // The inbox template comes last on purpose, because the final check reads the last preset. It
  // has no output path, so its prompt must not ask for saving.
  for (const name of ['每日规划', '每周工作周报', '每日AI新闻推送', '技术学习摘要', '进度打卡', '收件箱清零']) {
    fireEvent.click(screen.getByText(name));
  }
  const unnamed = presets.filter(({ prompt = '', outputPath = '' }) => !prompt.includes(outputPath));
  expect([presets.length, unnamed]).toEqual([6, []]);
  expect(presets.at(-1)?.prompt).not.toContain('保存');
});
