import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { until } from '../../../shared/testing/until.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

/** Waits for a further window whose address holds this text, and makes it the one that is looked at. */
async function lookAtWindow(stage: Stage, address: string): Promise<Page> {
  const context = stage.page.context();
  stage.shown = await until('the window', () => context.pages().find((page) => page.url().includes(address)));
  return stage.shown;
}

async function openPreview(stage: Stage, name: string, content: string): Promise<Page> {
  const url = pathToFileURL(stage.write(`files/${name}`, content)).href;
  await stage.program.request('filePreview:open', { url, name });
  return lookAtWindow(stage, 'file-preview?');
}

/** The windows beside the main one. */
export const windowViews: View[] = [
  {
    name: 'window-preview',
    user: 'at work',
    async open(stage) {
      const page = await openPreview(
        stage,
        'report.md',
        stage.say('# 总结\n\n毛利率 **31.8%**', '# Summary\n\nMargin **31.8%**'),
      );
      await page.getByText('31.8%').waitFor();
    },
  },
  {
    name: 'window-preview-failed',
    user: 'at work',
    async open(stage) {
      const page = await openPreview(stage, 'plan.dwg', 'AC1032');
      await page.getByText(stage.text('filePreview.unsupported')).waitFor();
    },
  },
  {
    name: 'window-update-failed',
    user: 'at work',
    fixedSize: true,
    async open(stage) {
      // Without a check before, there is nothing to download.
      void stage.program.request('downloadUpdate');
      const page = await lookAtWindow(stage, '#/update');
      await page.getByText(stage.text('update.downloadFailed')).first().waitFor();
    },
  },
];
