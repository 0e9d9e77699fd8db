/*
 * Lets the model have an office app installed by the host program, which listens on a local
 * endpoint. Once the user permits it, a call reads the endpoint's address and token from a file in
 * the configuration folder, posts the request and waits for the answer. The host's text is the
 * result, and a status other than 200 becomes an error.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { request } from 'undici';
import * as z from 'zod';
import { jsonOf } from '../../json-text.ts';
import { permit } from '../permissions/permits.ts';
import { defineTool } from './tool.ts';

/** The host downloads and installs a whole program before it answers. */
const SETUP_TIMEOUT_MS = 30 * 60_000;

const Descriptor = z.object({ url: z.string().startsWith('http://127.0.0.1:'), token: z.string() });
const Failure = z.object({ message: z.string() });

export const officeTool = defineTool({
  name: 'setup_office',
  permission: 'setup_office',
  changesServers: true,
  // Only a main run gets the tool: a run with a parent, or an agent of mode "subagent", is not
  // offered it even with the plugin switched on.
  isOffered: ({ configuration, agent, parent }) => configuration.officePlugin && !parent && agent.mode !== 'subagent',
  description:
    'Installs an office app if it is missing and connects its tools, which you can use from your next step on. ' +
    'Call it at most once for each app and scope in a request.',
  input: z.object({
    app: z
      .enum(['fennor', 'gravik', 'hollet', 'pimsey'])
      .describe('fennor for Word documents, gravik for spreadsheets, hollet for presentations, pimsey for PDFs'),
    scope: z.enum(['global', 'workspace']).optional().describe('global unless the user asks otherwise'),
  }),
  // The input's scope is renamed to reach, because scope here is the run itself. The host gets
  // reach under the name scope again.
  async run({ app, scope: reach = 'global' }, scope, call) {
    call.showTitle(app);
    await permit(scope, 'setup_office', app);
    const { url, token } = await readDescriptor(scope.folders.configuration);
    const { statusCode, body } = await request(url, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ app, scope: reach, directory: scope.folder.workspace, sessionId: scope.sessionID }),
      headersTimeout: SETUP_TIMEOUT_MS,
      signal: scope.signal,
    });
    // The body is read whatever the status, as a failure carries its message there. A 500 whose
    // body has no message in text form gives "Office setup failed with status 500".
    const output = await body.text();
    if (statusCode === 200) return { output };
    throw new Error(Failure.safeParse(jsonOf(output)).data?.message ?? `Office setup failed with status ${statusCode}`);
  },
});

/** Read at every call: the host writes a new one each time it starts its endpoint. */
async function readDescriptor(configurationFolder: string): Promise<z.infer<typeof Descriptor>> {
  // A failed read counts as empty text, so the check below decides and the model gets its short
  // message, not a file system error.
  const text = await readFile(join(configurationFolder, 'velmor-office-plugin', 'desktop.json'), 'utf8').catch(
    () => '',
  );
  const descriptor = Descriptor.safeParse(jsonOf(text));
  if (!descriptor.success) throw new Error('Office setup is unavailable');
  return descriptor.data;
}
