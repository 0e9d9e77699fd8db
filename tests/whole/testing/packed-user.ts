import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { type Script, startScriptedProvider } from '../../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../../platform/cloud/testing/running-cloud.ts';
import { PackedVersions } from '../../core/testing/packed-versions.ts';
import { giveHubKey } from '../../extensions/testing/market-user.ts';
import { PHONE, RunningProgram } from '../../testing/running-program.ts';
import { TestHome } from '../../testing/test-home.ts';

const PATIENCE_MS = 180_000;

/** A new user who has unpacked a version into their home. Their cloud asks a scripted model and has a newer version. */
export async function userOfPackedVersion() {
  const model = await startScriptedProvider();
  onTestFinished(() => model.close());
  const cloud = await RunningCloud.start({ VELMOR_MODEL_URL: model.url });
  onTestFinished(() => cloud.stop());
  const packed = await PackedVersions.offeredBy(cloud);
  onTestFinished(() => packed.remove());
  const home = new TestHome();
  onTestFinished(() => home.remove());
  const launcher = join(await packed.install(join(home.folder, 'apps')), 'velmor');
  await giveHubKey(home, cloud);

  const scripts: { task: string; steps: Script[] }[] = [];
  model.otherwise = (call) => {
    // The classic chat has no system prompt: its question stands first.
    const asked = call.prompts.at(-1) ?? call.system;
    const script = scripts.find(({ task }) => asked.includes(task))?.steps.shift();
    if (!script) throw new Error(`The model has nothing to say about: ${asked}`);
    return typeof script === 'function' ? script(call) : script;
  };

  const pageErrors: string[] = [];
  return {
    home,
    cloud,
    /** What the model does, step by step, when a prompt holds these words. Several tasks may run at once. */
    plan: (task: string, ...steps: Script[]) => void scripts.push({ task, steps }),

    async start(): Promise<RunningProgram> {
      // The digital employees' merge requests go to the local cloud.
      const environment = { VELMOR_GITLAB_API_URL: `${cloud.origin}/api/v4`, VELMOR_GITLAB_TOKEN: 'token' };
      const program = await RunningProgram.start({ home, cloud, launcher, environment });
      onTestFinished(async () => void (await program.stop()));
      const context = program.page.context();
      // Some steps wait for a whole chain of programs, which a busy machine starts slowly.
      context.setDefaultTimeout(PATIENCE_MS);
      context.on('console', (message) => message.type() === 'error' && pageErrors.push(message.text()));
      context.on('weberror', (failure) => pageErrors.push(String(failure.error().stack)));
      return program;
    },

    async signIn(page: Page): Promise<void> {
      await page.getByLabel('请输入手机号').fill(PHONE);
      await page.getByRole('checkbox').check();
      await page.getByRole('button', { name: '获取验证码' }).click();
      await page.getByLabel('请输入验证码').fill(await cloud.codeFor(PHONE));
      await page.keyboard.press('Enter');
    },

    /** Neither the host's log nor the console of a page has an error. */
    expectNoErrors(): void {
      const logged = home
        .log()
        .split('\n')
        .filter((line) => line.includes('"level":"error"'));
      expect({ logged, pageErrors }).toEqual({ logged: [], pageErrors: [] });
    },
  };
}
