/*
 * Signs in a user, adds the given folder as a workspace and returns that user with helpers to
 * create work items, read them and wait for a status.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { until } from '../../../shared/testing/until.ts';
import { userAtMarket } from '../../extensions/testing/market-user.ts';
import type { ProgramOptions } from '../../testing/running-program.ts';

/** A signed-in user whose digital employees work in this folder. */
export async function employerOf(folder: string, options?: Partial<ProgramOptions>) {
  const user = await userAtMarket(options);
  const { program, agent } = user;
  const { id: workspaceId } = await agent.addWorkspace(folder, 'allow');
  // Bound, because it is handed out and called without its object.
  const request: typeof program.request = program.request.bind(program);

  // The given fields come last and so replace the defaults. The result has the shape that later
  // requests for the item take.
  async function create(fields: Partial<WorkItem> = {}): Promise<{ id: string; workspaceId: string }> {
    const input = { workspaceId, type: 'bug', title: '登录 timeout', ...fields };
    const { data, msg } = await request('digitalEmployee:createWorkItem', { input });
    if (!data) throw new Error(msg);
    return { id: data.item.id, workspaceId };
  }
  async function item(id: string): Promise<WorkItem> {
    const { data } = await request('digitalEmployee:getWorkItem', { id, workspaceId });
    if (!data?.item) throw new Error('The item is gone');
    return data.item;
  }
  // Gives back the item once it has the status, and false until then. A blocked item throws with
  // its stored reason, unless BLOCKED is what the caller waits for.
  const reaches = (id: string, status: WorkItem['status']) =>
    until(`the item to become ${status}`, async () => {
      const found = await item(id);
      if (found.status === 'BLOCKED' && status !== 'BLOCKED') throw new Error(`It is blocked: ${found.error}`);
      return found.status === status && found;
    });
  return { ...user, workspaceId, request, create, item, reaches };
}
