import { cpSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { startServer } from '../../../../platform/agent-server/testing/running-server.ts';
import { SCRIPTED_VARIABLES, ScriptedProvider } from '../../../../platform/agent-server/testing/scripted-provider.ts';
import { testFolder } from '../../core/testing/test-folder.ts';

const HUB_SKILLS = fileURLToPath(new URL('../../../../platform/cloud/published/hub/skills', import.meta.url));

/** Everything an employee needs to work: the real agent server with a scripted model, and the official skills. */
export async function employeeEnvironment(folder: string) {
  const model = new ScriptedProvider();
  await model.listen();
  const server = await startServer({ configuration: model.configuration(), variables: SCRIPTED_VARIABLES });
  onTestFinished(async () => {
    await server.dispose();
    await model.close();
  });
  const { workspace } = await server.ok('POST', '/workspaces/local', { folderPath: folder, name: 'Project' });
  const userData = dataWithSkills();
  return {
    model,
    server,
    workspaceId: String(workspace.id),
    /** The settings of an engine that uses this server. */
    engineOptions: {
      folder,
      paths: { userData, home: userData },
      configDir: join(server.root, 'config'),
      access: { baseUrl: server.url, token: server.tokens.client, hostToken: server.tokens.host },
    },
    database: join(userData, 'velmor-data/digital-employee/velmor.sqlite'),
  };
}

/** A user-data folder with the latest version of every skill that the hub publishes. */
function dataWithSkills(): string {
  const userData = testFolder();
  // The agent program has a home folder of its own, in which it looks for global skills.
  const skills = join(userData, 'velmor-data/velmor-dev-data/home/.zarn/skills');
  for (const slug of readdirSync(HUB_SKILLS)) {
    const [version = ''] = readdirSync(join(HUB_SKILLS, slug)).sort().reverse();
    cpSync(join(HUB_SKILLS, slug, version), join(skills, slug), { recursive: true });
  }
  return userData;
}
