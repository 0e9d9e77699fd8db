import type { ChatUpdate } from '@velmor/shared/actions/cloud-chat';

/** The channel to a page transfers a few megabytes a second, and each update contains the whole answer. */
const CHARACTERS_PER_MS = 1000;
/** Up to this length every update is sent. */
const PACED_FROM_CHARACTERS = 10_000;

/** Sends the updates of a growing answer to a page. For a long answer it skips updates that come too fast. */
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
