/*
 * Renders a flowchart answer in the real window and then evaluates code inside the diagram's
 * frame, which has to hold the drawing library but no host bridge.
 */
import { expect, test } from 'vitest';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { DIAGRAMS, fence } from '../testing/markdown-samples.ts';

test('in the real window, a diagram is rendered in a frame that cannot reach the host', async () => {
  const { model, view, page } = await userWithScriptedModel();
  model.reply(fence('mermaid', DIAGRAMS.flowchart));
  await view.start('画图');
  await page.locator('.mermaid-svg-wrapper img').waitFor();

  const sandbox = await (await page.$('.diagram-sandbox'))?.contentFrame();
  expect(await sandbox?.evaluate('[origin, typeof hostBridge, typeof mermaid]')).toEqual([
    'null',
    'undefined',
    'object',
  ]);
  // With an opaque origin, reading a property of the parent throws.
  await expect(sandbox?.evaluate('parent.hostBridge')).rejects.toThrow('SecurityError');
});
