/*
 * Checks time limits at their edges: one millisecond before a limit the old state must hold, and
 * at the limit it must have changed. The code and workspace tests give their objects a clock
 * function that reads `now`, so an assignment moves time. The tunnel and the model answer run on
 * real timer calls, so their tests install Vitest's fake timers before they create anything, and
 * advance those. Each test gets a new temporary folder and a clock at zero.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { Accounts } from './accounts/accounts.ts';
import { ModelAnswers } from './chat/model-answer.ts';
import { Registry } from './remote/registry.ts';
import { Tunnel } from './remote/tunnel.ts';
import type { ConnectedModel } from './router/connected-model.ts';
import { FileStore } from './store/file-store.ts';

const PHONE = '13800138000';

let data: string;
let now: number;
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), 'velmor-cloud-'));
  now = 0;
});
afterEach(() => rmSync(data, { recursive: true }));

it('sends a second code after a minute, and takes a code for five', () => {
  const accounts = new Accounts(data, () => now);
  accounts.sendCode(PHONE);
  // The limit is inclusive: 59,999 ms after the first code a second is refused, and at 60,000 ms
  // it is sent.
  now = 59_999;
  expect(() => accounts.sendCode(PHONE)).toThrow('操作过于频繁');
  now = 60_000;
  const { code } = accounts.sendCode(PHONE);
  // The second code dates from 60,000, so this is 359,999, its last valid millisecond. At 360,000
  // signing in with it must fail.
  now += 5 * 60_000 - 1;
  expect(accounts.validCodes()).toHaveLength(1);
  now += 1;
  expect(() => accounts.signIn(PHONE, code)).toThrow('验证码错误或已过期');
});

it('gives a workspace to another computer 90 s after the last heartbeat', () => {
  const registry = new Registry(data, () => now);
  const claim = (desktopFingerprint: string) =>
    registry.register({ phone: PHONE, workspaceId: 'ws', desktopFingerprint, signIn: desktopFingerprint });
  const first = claim('first');
  now = 30_000;
  // The heartbeat at 30,000 restarts the 90 seconds. The second claim therefore fails at 119,999,
  // although the registration itself is older than 90 seconds by then, and succeeds at 120,000.
  if (first) registry.hear(first);
  now += 89_999;
  expect(claim('second')).toBeUndefined();
  now += 1;
  expect(claim('second')).toBeDefined();
  // The takeover also ends the first computer's credential, so it cannot go on acting for the
  // workspace.
  expect(first && registry.ofCredential(first.registrationId, first.token)).toBeUndefined();
});

it('tells the desktop that a phone has disconnected, a minute after its last request has ended', () => {
  vi.useFakeTimers();
  // Runs after a failed assertion too, so the fake clock cannot leak into the next test.
  onTestFinished(() => void vi.useRealTimers());
  const sent: object[] = [];
  // Stand-ins, because real sockets would need the real clock.
  const socket = Object.assign(new EventEmitter(), { send: (text: string) => sent.push(JSON.parse(text)) });
  const connection = new EventEmitter();
  const tunnel = new Tunnel(socket as unknown as WebSocket, { received() {}, ended() {} });
  const request = { method: 'GET', path: '/event', headers: {}, body: Buffer.alloc(0) };
  void tunnel.forward({ ...request, device: { deviceId: 'p1', deviceName: '' } }, connection as ServerResponse);

  // Five minutes with the request still open must not count as absence. The minute starts when the
  // connection closes.
  vi.advanceTimersByTime(300_000);
  connection.emit('close');
  vi.advanceTimersByTime(59_999);
  expect([tunnel.devices().length, sent.at(-1)]).toEqual([1, { type: 'ping' }]);
  vi.advanceTimersByTime(1);
  expect([tunnel.devices().length, sent.at(-1)]).toEqual([0, { type: 'mobile_disconnected', deviceId: 'p1' }]);
  socket.emit('close');
  // A timer left over here would keep running for a tunnel whose socket has closed.
  expect(vi.getTimerCount()).toBe(0);
});

it('sends something every two minutes while a slow model is silent, before its answer and during it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Even the first chunk carries a finish reason, so the expected output also shows that reading
  // goes on to the end of the stream.
  const chunk = (delta: object) => `data: ${JSON.stringify({ choices: [{ delta, finish_reason: 'stop' }] })}\n\n`;
  const after = (minutes: number) => new Promise((resolve) => setTimeout(resolve, minutes * 60_000));
  async function* slowAnswer() {
    for (const delta of [
      { reasoning: 'One long paragraph, ' },
      { reasoning: 'whole only now.' },
      { content: 'Yes.' },
    ]) {
      yield Buffer.from(chunk(delta));
      // With the wait before the response, chunks come at minutes 4, 8 and 12, and the stream ends
      // at 16, within the 20 that the test advances.
      await after(4);
    }
  }
  // A stand-in, because a real server would need the real clock.
  const complete = () => after(4).then(() => new Response(ReadableStream.from(slowAnswer())));
  const answers = new ModelAnswers({ complete } as unknown as ConnectedModel, new FileStore(data));
  const messages = [{ role: 'user', content: 'Q' }];
  // The start time comes first, so that the silence before the first bytes counts as a gap.
  const arrivals = [Date.now()];
  let received = '';
  const read = async ({ body }: Response) => {
    for await (const bytes of body ?? []) {
      received += Buffer.from(bytes).toString();
      arrivals.push(Date.now());
    }
  };
  const { signal } = new AbortController();
  // Not awaited yet: the answer depends on timers that move only with the next line.
  const reading = answers.answer({ model: '', messages, signal, onThought() {} }).then(read);
  // The async variant lets promises settle between timers, which the stream needs to set its next
  // one.
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  await reading;
  // Blocks of a lone colon are event-stream comments that only break the silence. The last empty
  // string follows the final blank line.
  expect(received.split('\n\n').filter((block) => block !== ':')).toEqual([
    'data: {"type":"agent","message":""}',
    'data: {"type":"thinking","message":"One long paragraph, whole only now."}',
    'data: {"type":"stream","message":"Yes."}',
    'data: [DONE]',
    '',
  ]);
  const gaps = arrivals.slice(1).map((time, index) => time - (arrivals[index] ?? 0));
  expect(Math.max(...gaps)).toBeLessThan(120_000);
});
