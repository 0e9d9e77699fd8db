/*
 * Measures how much later a phone gets the agent's tokens than a direct reader of the agent server
 * does, once through the local proxy and once through the relay. A scripted model writes the
 * sending time into each token, and three readers follow the same session at once. The median age
 * of the direct stream is the base with which both phone streams are compared. The readers must be
 * open before the prompt is sent, so that all see the same tokens.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { EventReader } from '../../platform/agent-server/testing/event-reader.ts';
import { type Step, startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, surplus } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { selectOwnModel } from '../session/testing/own-model.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { PhoneApp } from './testing/phone-app.ts';

/** The server joins tokens that come faster than one in 30 ms. At this pace each one is sent alone. */
const TOKEN_INTERVAL_MS = 40;
/**
 * At 40 ms each, the answer takes at least 10 seconds.
 */
const TOKENS = 250;

export const title = "A phone follows the agent, against the agent server's own stream";

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const home = new TestHome();
  const provider = await startScriptedProvider();
  const program = await RunningProgram.start({ home, cloud });
  try {
    await program.signIn();
    await selectOwnModel(program, provider.url);
    const agent = new PageAgent(program);
    const server = await agent.ensureStarted();
    const workspace = await agent.defaultWorkspace();
    const { data: proxy } = await program.request('halden:enableMobileProxy', { workspaceId: workspace.id });
    await program.request('halden:enableRemoteAccess', { workspaceId: workspace.id });
    // Enabling remote access does not yet mean that the relay is connected, so the distant phone
    // has to wait for this status.
    await until('the relay', async () => {
      const { data } = await program.request('halden:getRemoteAccessStatus', { workspaceId: workspace.id });
      return data?.status === 'connected';
    });

    const phone = new PhoneApp(`http://127.0.0.1:${proxy?.port}`, proxy?.mobileToken ?? '');
    const distantPhone = new PhoneApp(`${cloud.origin}/relay/phone/${workspace.id}`, proxy?.mobileToken ?? '');
    const [direct, near, far] = await Promise.all([
      EventReader.open(`${server.workspaceUrl}/zarn/event`, { Authorization: `Bearer ${server.token}` }),
      phone.events(),
      distantPhone.events(),
    ]);
    // A getter, so the time is taken whenever the text is read and not when the script is built.
    // The space keeps two times apart if the server joins them after all.
    const clock = {
      get text() {
        return `${performance.now()} `;
      },
    };
    const token: Step[] = [{ wait: () => pause(TOKEN_INTERVAL_MS) }, clock];
    // Repeats the pair of pause and clock 250 times, which makes 500 steps. All of them share one
    // clock object, which gives a new time at each reading.
    provider.reply(Array.from({ length: TOKENS }, () => token).flat());
    const { id } = await phone.call<{ id: string }>('/session', {});
    const model = { providerID: 'openai-compatible', modelID: 'mine' };
    await phone.call(`/session/${id}/prompt_async`, { parts: [{ type: 'text', text: 'Talk' }], model });
    // The ages are computed only after each reader has seen the end of the task, so no stream is
    // judged by a part of its tokens.
    await Promise.all([direct, near, far].map((reader) => reader.next('session.idle')));

    const bare = agesIn(direct);
    yield surplus('an event through the proxy, median', { ours: agesIn(near), bare, unit: 'ms' }, 2);
    yield surplus('an event through the relay, median', { ours: agesIn(far), bare, unit: 'ms' }, 5);
    for (const reader of [direct, near, far]) reader.close();
  } finally {
    // The program stops first, while the cloud and the model that it talks to still exist. Its
    // home is removed only after that.
    await program.stop();
    await Promise.all([provider.close(), cloud.stop(), home.remove()]);
  }
}

/** The age of the tokens at their arrival. Each contains the time when it was sent. */
function agesIn({ all }: EventReader): number {
  // A token "1200.5 " that arrives at 1203 has an age of 2.5 ms. Events without a token give an
  // empty list and vanish from the result. From joined tokens parseFloat reads just the first
  // time, so they count once, with the oldest age.
  const ages = all.flatMap(({ type, properties, at }) => {
    const delta = type === 'message.part.delta' && 'delta' in properties ? String(properties.delta) : '';
    return delta ? at - Number.parseFloat(delta) : [];
  });
  return median(ages);
}
