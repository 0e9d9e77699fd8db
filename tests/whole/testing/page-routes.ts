import type { Stage } from './stage.ts';

/** Shows the work area again after the pictures of the view were taken. */
export function returnAfterwards(stage: Stage): void {
  stage.afterwards(async () => {
    await stage.page.evaluate(`location.hash = '/'`);
    stage.mustReload = true;
  });
}

/** Shows a page that has an address of its own. */
export async function openRoute(stage: Stage, path: string): Promise<void> {
  returnAfterwards(stage);
  await stage.page.evaluate(`location.hash = '${path}'`);
}
