type CleanUp = () => void;

/** Named clean-ups of background work that ends with its owner. */
export class TaskScope {
  readonly #cleanUps = new Map<string, CleanUp>();
  #disposed = false;

  /** Puts a clean-up in the place of the one stored under `name`, which then runs. */
  replace(name: string, cleanUp: CleanUp): void {
    if (this.#disposed) {
      cleanUp();
      return;
    }
    const previous = this.#cleanUps.get(name);
    this.#cleanUps.set(name, cleanUp);
    previous?.();
  }

  remove(name: string): void {
    const cleanUp = this.#cleanUps.get(name);
    this.#cleanUps.delete(name);
    cleanUp?.();
  }

  /** Runs every clean-up, the latest name first; all run, whichever of them fail. */
  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    const cleanUps = [...this.#cleanUps.values()].toReversed();
    this.#cleanUps.clear();
    const failures: unknown[] = [];
    for (const cleanUp of cleanUps) {
      try {
        cleanUp();
      } catch (error) {
        failures.push(...(error instanceof AggregateError ? error.errors : [error]));
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, "TaskScope disposal failed");
  }
}
