/**
 * What happens once the program may open windows, place by place. The main window comes first, so that the user sees it
 * at once; whatever is slow goes on in the background and is not waited for.
 */
const PLACES = [
  'main-window',
  'model-catalogue',
  'agent-config-schema',
  'workspaces',
  'local-interface',
  'app-context',
  'agent-server',
  'power-events',
  'updater',
  'menus',
] as const;

export type ReadyPlace = (typeof PLACES)[number];

interface Step {
  place: ReadyPlace;
  run: () => void;
}

/** The start of the program after its modules have registered. Each module puts its own steps at their places. */
export class ReadySequence {
  private readonly preparations: (() => Promise<unknown>)[] = [];
  private readonly steps: Step[] = [];

  /** The only things that the main window waits for. They run while the shell starts, and catch their own failures. */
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

  /**
   * Runs every step in one turn, so that no page can send anything before all of its host is there. Gives the failures:
   * a step that fails does not take the later ones with it.
   */
  run(): unknown[] {
    const failures: unknown[] = [];
    for (const place of PLACES) {
      for (const step of this.steps) {
        if (step.place !== place) continue;
        try {
          step.run();
        } catch (error) {
          failures.push(error);
        }
      }
    }
    return failures;
  }
}
