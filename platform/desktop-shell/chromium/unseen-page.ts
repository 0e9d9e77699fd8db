import { PageTarget } from './page-target.ts';
import type { ProtocolClient, ProtocolSession } from './protocol-client.ts';

/** Opens an unseen page that lives just for `use`. The browser makes such a page only while it has another. */
export async function withUnseenPage<Result>(
  client: ProtocolClient,
  use: (session: ProtocolSession) => Promise<Result>,
): Promise<Result> {
  const { targetId } = await client.browser.send('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
    background: true,
  });
  const page = new PageTarget(client, targetId, await client.attach(targetId));
  try {
    return await use(page.session);
  } finally {
    page.close();
  }
}
