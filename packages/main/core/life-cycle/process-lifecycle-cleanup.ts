import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';

/** The stages of the clean-up, in their order. */
export type CleanupStage = 'stopping-services' | 'closing-browser' | 'destroying-views' | 'finalizing';

interface Step {
  name: string;
  run: () => unknown;
}

interface ServiceStop extends Step {
  limitMs: number | undefined;
}

const SERVICE_STOP_LIMIT_MS = 5000;

/**
 * Stops everything the host has started, before a quit and before an update is installed. Whoever starts something
 * says here how it ends.
 */
export class ProcessLifecycleCleanup {
  private readonly serviceStops: ServiceStop[] = [];
  private readonly steps: Record<'closing-browser' | 'destroying-views', Step[]> = {
    'closing-browser': [],
    'destroying-views': [],
  };
  private sidecarKiller: () => number = () => 0;
  private running: Promise<void> | null = null;

  constructor(private readonly log: Logger) {}

  /** Services stop side by side, each within its time limit. `limitMs` is for one that needs more than the others. */
  addServiceStop(name: string, stop: () => unknown, limitMs?: number): void {
    this.serviceStops.push({ name, run: stop, limitMs });
  }

  /** These follow one after another in their stage, so they must be quick. */
  addStep(stage: 'closing-browser' | 'destroying-views', name: string, run: () => void): void {
    this.steps[stage].push({ name, run });
  }

  /** Sets the function that kills all recorded child processes at once and returns their number. */
  setSidecarKiller(kill: () => number): void {
    this.sidecarKiller = kill;
  }

  /** For the end without a clean-up: a signal leaves no time for more. */
  killSidecarsNow(): number {
    return this.sidecarKiller();
  }

  /** Never rejects. A second call joins the first. */
  run({
    timeoutMs = SERVICE_STOP_LIMIT_MS,
    onStage,
  }: {
    timeoutMs?: number;
    onStage?: (stage: CleanupStage) => void;
  } = {}): Promise<void> {
    this.running ??= this.runStages(timeoutMs, onStage).finally(() => {
      this.running = null;
    });
    return this.running;
  }

  private async runStages(timeoutMs: number, onStage: (stage: CleanupStage) => void = () => {}): Promise<void> {
    const startedAt = Date.now();
    this.log.info(`[ProcessLifecycle] cleanup started timeoutMs=${timeoutMs}`);

    onStage('stopping-services');
    await Promise.all(
      this.serviceStops.map(({ name, run, limitMs = timeoutMs }) => runStepWithTimeout(this.log, name, run, limitMs)),
    );

    for (const stage of ['closing-browser', 'destroying-views'] as const) {
      onStage(stage);
      for (const { name, run } of this.steps[stage]) this.attempt(name, run);
    }

    onStage('finalizing');
    this.attempt('sidecar fallback cleanup', () => {
      const killed = this.sidecarKiller();
      this.log.info(`[ProcessLifecycle] sidecar fallback cleanup complete, killed=${killed}`);
    });
    this.log.info(`[ProcessLifecycle] cleanup finished durationMs=${Date.now() - startedAt}`);
  }

  private attempt(name: string, run: () => unknown): void {
    try {
      run();
    } catch (error) {
      this.log.warn(`[ProcessLifecycle] ${name} failed: ${messageOf(error)}`);
    }
  }
}

/** Waits for a step up to the limit. The step itself may continue. Never rejects. */
async function runStepWithTimeout(log: Logger, name: string, step: () => unknown, limitMs: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(() => {
      log.warn(`[ProcessLifecycle] ${name} timed out after ${limitMs}ms`);
      resolve();
    }, limitMs);
  });
  const finished = Promise.resolve()
    .then(step)
    .then(
      () => {},
      (error: unknown) => log.warn(`[ProcessLifecycle] ${name} failed: ${messageOf(error)}`),
    );
  await Promise.race([finished, timeout]);
  clearTimeout(timer);
}
