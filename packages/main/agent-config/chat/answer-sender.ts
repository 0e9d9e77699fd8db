import type { ChatUpdate } from '@velmor/shared/actions/cloud-chat';

/** The channel to a page carries a few megabytes in a second, and each update holds the whole answer. */
const CHARACTERS_PER_MS = 1000;
/** Shorter answers reach the page with each of their pieces. */
const PACED_FROM_CHARACTERS = 10_000;

/** Brings the updates of a growing answer to a page. Of a long answer it leaves out those that come too fast. */
export class AnswerSender {
  private latest: ChatUpdate | null = null;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly send: (update: ChatUpdate) => void) {}

  push(update: ChatUpdate): void {
    if (this.timer && !update.finish) {
      this.latest = update;
      return;
    }
    clearTimeout(this.timer);
    this.timer = undefined;
    this.latest = null;
    this.send(update);
    const length = update.res[0]?.content?.length ?? 0;
    if (update.finish || length < PACED_FROM_CHARACTERS) return;
    this.timer = setTimeout(() => {
      this.timer = undefined;
      if (this.latest) this.push(this.latest);
    }, length / CHARACTERS_PER_MS);
  }
}
