/** What happens once the program may open windows, place by place. The main window comes first. */
const PLACES = ['main-window', 'workspaces', 'local-interface', 'app-context', 'power-events', 'menus'] as const;

/** Slow steps start when the window shows its page. Nothing waits for them. */
const BACKGROUND_PLACES = ['model-catalogue', 'agent-config-schema', 'agent-server', 'digital-employees'] as const;

export type ReadyPlace = (typeof PLACES | typeof BACKGROUND_PLACES)[number];

interface Step {
  place: ReadyPlace;
  run: () => void;
}

/** The start of the program after its modules have registered. Each module puts its own steps at their places. */
export class ReadySequence {
  private readonly preparations: (() => Promise<unknown>)[] = [];
  private steps: Step[] = [];

  /** @param onFailure A step that fails does not take the later ones with it. */
  constructor(private readonly onFailure: (error: unknown) => void) {}

  /** The only steps that the main window waits for. They run while the shell starts, and handle their own failures. */
  addPreparation(run: () => Promise<unknown>): void {
    this.preparations.push(run);
  }

  /** Steps at one place run in the order in which they were added. */
  add(place: ReadyPlace, run: () => void): void {
    this.steps.push({ place, run });
  }

  async prepare(): Promise<void> {
    await Promise.all(this.preparations.map((run) => run()));
  }

  /** All in one turn, so that no page can send anything before all of its host is there. */
  run(): void {
    for (const place of PLACES) this.runStepsAt(place);
  }

  /** Only the first call runs the steps. */
  runBackground(): void {
    for (const place of BACKGROUND_PLACES) this.runStepsAt(place);
  }

  private runStepsAt(place: ReadyPlace): void {
    const due = this.steps.filter((step) => step.place === place);
    this.steps = this.steps.filter((step) => step.place !== place);
    for (const step of due) {
      try {
        step.run();
      } catch (error) {
        this.onFailure(error);
      }
    }
  }
}
