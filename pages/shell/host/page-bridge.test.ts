/*
 * Checks both ways of asking the host through the page's bridge. The request tests let
 * installTestHost answer, then compare what callHost returns with the toast that the user sees.
 * The stream tests play the host themselves: they read the id from the recorded request and emit
 * chunks with that id on the untyped hub, where streamFromHost listens.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { failure, installTestHost, success, toasts } from '../testing/test-host.ts';
import { untypedHub } from './event-hub.ts';
import { callHost, SILENT, sendToHost, streamFromHost } from './page-bridge.ts';

describe('a request', () => {
  // Each row gives the host's answer, the options of the call and the toasts expected. The last
  // answer has neither a code nor a msg, so callHost has no text to show and hands it back as it
  // came.
  test.each([
    ['a refusal', failure('No'), undefined, ['No']],
    ['a refusal of a silent call', failure('No'), SILENT, []],
    ['a refusal that its view explains', { ...failure('No'), noError: true }, undefined, []],
    ['a refusal without words', failure(''), undefined, []],
    ['a success', success(), undefined, []],
    ['an answer of another form', { ok: false, error: 'No' }, undefined, []],
  ])('returns %s unchanged, with the toast that it requires', async (_, answer, options, shown) => {
    installTestHost({ logout: () => answer });
    expect(await callHost('logout', {}, options)).toEqual(answer);
    expect(toasts()).toEqual(shown);
  });

  // The host's technical text is replaced in the returned answer as well as in the toast.
  test.each([
    ['a full disk', 'ENOSPC: no space left on device, write', '磁盘空间不足，无法保存数据。请清理磁盘后重试'],
  ])('names %s in the language of the interface', async (_, message, text) => {
    installTestHost({ logout: () => failure(message) });
    expect(await callHost('logout')).toEqual(failure(text));
    expect(toasts()).toEqual([text]);
  });

  test('shows the sentence of a refusal that has a reason, also to the caller', async () => {
    const text = '配置验证失败: MCP 配置必须是 JSON 对象';
    // The key selects the sentence, which takes the place of the host's own "Host". The reason
    // itself stays in the answer.
    const reason = { key: 'mcpNotAnObject' };
    installTestHost({ logout: () => ({ ...failure('Host'), reason }) });
    expect(await callHost('logout')).toEqual({ ...failure(text), reason });
    expect(toasts()).toEqual([text]);
  });

  test('replaces the toast of the one before', async () => {
    installTestHost({ logout: () => failure('First'), 'logout:force': () => failure('Second') });
    await callHost('logout');
    await callHost('logout:force');
    expect(toasts()).toEqual(['Second']);
  });

  test('returns nothing for an action without a handler, and outside of the shell', async () => {
    // The code -1 is made up by the page, because no answer came. It is returned before the step
    // that shows toasts, hence the empty list below.
    const unserved = failure('主进程没有注册 logout 事件', -1);
    expect(await callHost('logout')).toEqual(unserved);
    // Without a bridge this does nothing, and the test would fail if it threw.
    sendToHost('window:close');
    installTestHost();
    expect(await callHost('logout')).toEqual(unserved);
    expect(toasts()).toEqual([]);
  });

  test('shows the console neither its parameters nor its data', async () => {
    const debug = vi.spyOn(console, 'debug').mockImplementation(() => {});
    onTestFinished(() => debug.mockRestore());
    installTestHost({ verifyCode: () => success({ session_id: 'secret' }) });
    await callHost('verifyCode', { phone: '13800138000', code: '123456' });
    // The whole list of calls is compared, so a further argument or a second line in the console
    // would fail. The 0 is the answer's code.
    expect(debug.mock.calls).toEqual([['[bridge-ipc]', 'verifyCode', 0]]);
  });
});

describe('a stream', () => {
  const idsOf = (sent: unknown[]) => (sent as { timestamp: number }[]).map(({ timestamp }) => timestamp);

  async function readAll(stream: AsyncIterable<unknown>) {
    const chunks = [];
    for await (const chunk of stream) chunks.push(chunk);
    return chunks;
  }

  test('gets its own chunks up to the last, also beside one that began in the same millisecond', async () => {
    // Only Date is frozen, so promises go on as usual. Both streams see the same millisecond, and
    // the second has to take the next number as its id.
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const host = installTestHost();
    // readAll asks for the first chunk at once, which makes both generators register and send
    // before any chunk is emitted.
    const streams = [readAll(streamFromHost('askQuestion', {})), readAll(streamFromHost('askQuestion', {}))];
    const [first, second] = idsOf(host.got('askQuestion'));

    for (const chunk of [
      { timestamp: first, text: 'a' },
      { timestamp: second, text: 'x', finish: true },
      { timestamp: first, text: 'b', isFinish: true },
    ]) {
      await untypedHub.emit('askQuestion', chunk);
    }
    // The id and isFinish are removed from the chunks, while finish stays. Either of the two ends
    // its stream, and the chunk that carries it is still delivered.
    expect(await Promise.all(streams)).toEqual([[{ text: 'a' }, { text: 'b' }], [{ text: 'x', finish: true }]]);
  });

  test('stops listening when its reader leaves early', async () => {
    const host = installTestHost();
    const stream = streamFromHost('askQuestion', {});
    // A generator runs nothing until its first next(), so this is what registers the listener and
    // sends the request.
    const reading = stream.next();
    await untypedHub.emit('askQuestion', { timestamp: idsOf(host.got('askQuestion'))[0] });
    await reading;
    // Ends the generator at its yield, which runs its finally block and so removes the listener.
    await stream.return(undefined);
    // The hub answers undefined only when no listener is left for the action.
    expect(await untypedHub.emit('askQuestion', {})).toBeUndefined();
  });
});
