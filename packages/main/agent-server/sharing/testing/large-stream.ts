import type { ServerResponse } from 'node:http';
import { until } from '../../../../../shared/testing/until.ts';

const MiB = 1024 * 1024;

/** An event stream of 256 MiB, written as fast as the client reads it. */
export class LargeStream {
  static readonly TOTAL = 256 * MiB;
  sent = 0;

  answer(response: ServerResponse): void {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    const chunk = Buffer.alloc(MiB, 'x');
    const write = () => {
      while (this.sent < LargeStream.TOTAL) {
        this.sent += chunk.length;
        if (!response.write(chunk)) return void response.once('drain', write);
      }
    };
    write();
  }

  /** Resolves when the stream has started and the client accepts no more data. */
  async heldUp(): Promise<void> {
    await until('the stream to begin', () => this.sent > 0);
    let before = -1;
    await until('the stream to be held up', async () => {
      const held = before === this.sent;
      before = this.sent;
      return new Promise((resolve) => setTimeout(resolve, 100, held));
    });
  }
}
