/*
 * Compares the local cloud with a minimal Node HTTP server in two ways: requests a second for
 * three calls, and the time until a fresh process prints its first output. For a call, one answer
 * of the cloud is fetched and handed to the bare server to repeat, so both send the same content
 * in reply to the same raw request. The load comes from plain sockets with one request in flight,
 * and medians of interleaved runs become the yielded figures. They share one running cloud, which
 * must stay up until the last figure is done.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect } from 'node:net';
import { type Figure, median, ratio, surplus } from '../../scripts/figure.ts';
import { CloudUser, STANDARD_MODEL } from './testing/cloud-user.ts';
import { CLOUD_PROGRAM, RunningCloud } from './testing/running-cloud.ts';

const CONNECTIONS = 16;
/**
 * A call takes about 21 rounds x 2 servers x 200 ms, or 8.4 seconds.
 */
const ROUNDS = 21;
const ROUND_MS = 200;
const STARTS = 9;
const START_GOAL_MS = 200;

/** Reads each request to its end and sends the bytes that it was started with. */
const BARE_SERVER = `
  const [type, text] = process.argv.slice(1);
  const body = Buffer.from(text);
  require('node:http')
    .createServer((request, answer) =>
      request.resume().on('end', () => answer.writeHead(200, { 'Content-Type': type, 'Content-Length': body.length }).end(body)))
    .listen(0, '127.0.0.1', function () { console.log(this.address().port); });`;

export const title = 'The local cloud against a bare HTTP server that sends the same bytes';

interface Call {
  path: string;
  token?: string;
  body?: string;
}

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  try {
    const user = await CloudUser.signIn(cloud);
    const prompt = { model: STANDARD_MODEL, stream: true, messages: [{ role: 'user', content: '你好' }] };
    const calls: Record<string, Call> = {
      'the catalogue': { path: '/v1/models' },
      'the key list': { path: '/api/v1/account/plexa/keys', token: user.session },
      'a streamed answer': {
        path: '/v1/chat/completions',
        token: await user.routerKey(),
        body: JSON.stringify(prompt),
      },
    };
    for (const [name, call] of Object.entries(calls)) yield await compare(name, cloud.origin, call);
    yield await compareStarts(cloud.data);
  } finally {
    // Runs also when the caller stops iterating early, so the cloud does not outlive the
    // measurement.
    await cloud.stop();
  }
}

async function compare(name: string, origin: string, { path, token, body }: Call): Promise<Figure> {
  const method = body ? 'POST' : 'GET';
  const sample = await fetch(origin + path, { method, headers: { Authorization: `Bearer ${token}` }, body });
  const bare = await started(['-e', BARE_SERVER, sample.headers.get('Content-Type') ?? '', await sample.text()]);
  // Content-Length counts bytes, not characters: the two characters of the prompt's text take six
  // bytes in UTF-8, and a smaller number would cut the JSON short.
  const headers = `Host: 127.0.0.1\r\nAuthorization: Bearer ${token}\r\nContent-Length: ${Buffer.byteLength(body ?? '')}`;
  const request = Buffer.from(`${method} ${path} HTTP/1.1\r\n${headers}\r\n\r\n${body ?? ''}`);
  try {
    const rates = { ours: [] as number[], bare: [] as number[] };
    // Alternates between the two, so that other load on the machine affects both.
    for (let round = 0; round < ROUNDS; round += 1) {
      rates.ours.push(await requestsPerSecond(Number(new URL(origin).port), request));
      rates.bare.push(await requestsPerSecond(Number(bare.firstLine), request));
    }
    const pair = { ours: median(rates.ours), bare: median(rates.bare), unit: 'requests a second' };
    return ratio(name, pair, { atLeast: 0.5 });
  } finally {
    await bare.stop();
  }
}

async function compareStarts(data: string): Promise<Figure> {
  const times = { ours: [] as number[], bare: [] as number[] };
  for (let start = 0; start < STARTS; start += 1) {
    // Port 0 avoids a clash with the cloud that still runs. The folder already holds the account
    // and the key made for the calls, so this is a start with existing data.
    times.ours.push(await startTime([CLOUD_PROGRAM, '--port', '0', '--data', data]));
    times.bare.push(await startTime(['-e', BARE_SERVER, 'text/plain', '']));
  }
  return surplus(
    'until it is ready',
    { ours: median(times.ours), bare: median(times.bare), unit: 'ms' },
    START_GOAL_MS,
  );
}

async function startTime(nodeArguments: string[]): Promise<number> {
  const before = performance.now();
  const { stop } = await started(nodeArguments);
  // Taken before the child is stopped, so its shutdown does not count.
  const time = performance.now() - before;
  await stop();
  return time;
}

async function started(nodeArguments: string[]) {
  // The empty environment keeps settings such as VELMOR_MODEL_URL away from the child, and the
  // inherited stderr shows why a start failed.
  const child = spawn(process.execPath, nodeArguments, { env: {}, stdio: ['ignore', 'pipe', 'inherit'] });
  const firstLine = String(await once(child.stdout, 'data'));
  return { firstLine, stop: async () => child.kill() && once(child, 'exit') };
}

async function requestsPerSecond(port: number, request: Buffer): Promise<number> {
  const before = performance.now();
  const counts = await Promise.all(
    Array.from({ length: CONNECTIONS }, () => keepAsking(port, request, before + ROUND_MS)),
  );
  // Divides by the time that really passed, because the last answers arrive after the deadline:
  // 1680 answers in 210 ms make 8000 a second.
  return (counts.reduce((sum, count) => sum + count) * 1000) / (performance.now() - before);
}

/** On a plain socket: an HTTP client is slower than either server, and the figure would be its own. */
function keepAsking(port: number, request: Buffer, deadline: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const socket = connect({ port, host: '127.0.0.1', noDelay: true }, () => socket.write(request));
    let answered = 0;
    let missing = 0;
    socket.on('error', reject).on('close', () => resolve(answered));
    socket.on('data', (bytes: Buffer) => {
      // Zero means that no answer is under way, so these bytes must begin with a head. Latin-1
      // gives one character for a byte, which lets head.length serve as a byte count.
      if (missing === 0) {
        const head = bytes.toString('latin1', 0, bytes.indexOf('\r\n\r\n') + 4);
        const length = /^HTTP\/1\.1 200 .*content-length: (\d+)/is.exec(head)?.[1];
        if (!length) socket.destroy(new Error(`An unexpected answer: ${head}`));
        missing = head.length + Number(length);
      }
      // A head of 120 bytes with a length of 500 sets 620; a first chunk of 400 leaves 220, and
      // the answer counts once these have come. After an unexpected answer the value is NaN, which
      // never equals 0, so nothing more is counted or sent.
      missing -= bytes.length;
      if (missing !== 0) return;
      answered += 1;
      if (performance.now() < deadline) socket.write(request);
      else socket.end();
    });
  });
}
