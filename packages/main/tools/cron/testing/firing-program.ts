import { writeSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { testScheduler } from './test-scheduler.ts';

// Recovers the given folder. Given a name, it then creates that job, prints "created <name>", and runs and edits it
// until it is killed. Every fire of the job "tick" prints "fired <second>".

const [folder = '', name = ''] = process.argv.slice(2);
const say = (line: string) => writeSync(1, `${line}\n`);
const complain = (...values: unknown[]) => writeSync(2, `${values.join(' ')}\n`);
const { scheduler, agent, seen } = testScheduler(
  { a: folder },
  { info() {}, debug() {}, warn: complain, error: complain },
  {
    pages: {
      broadcastToWindows(action) {
        const session = seen.sessions.at(-1);
        if (action === 'cron:runStarted' && session?.title === '定时: tick')
          say(`fired ${Math.floor(session.at / 1000)}`);
      },
    },
  },
);
agent.finish = () => pause(Math.random() * 20, true);

await scheduler.start();
if (name) {
  const { id } = await scheduler.createJob('a', { name, cron: '0 0 1 1 *', prompt: 'Work' });
  say(`created ${name}`);
  for (let count = 0; ; count += 1) {
    await scheduler.runNow('a', id);
    await scheduler.updateJob('a', id, { description: 'x'.repeat(count * 100) });
    await pause(0);
  }
}
scheduler.stop();
