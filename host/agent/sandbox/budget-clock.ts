/** Measures the time that a script spends in the interpreter; stands still during host calls. */
export class VmBudgetClock {
  readonly #budgetMs: number;
  readonly #onSpent: () => void;
  #elapsedMs = 0;
  #runningSince: number | undefined;
  /** Host calls may overlap. */
  #pauseDepth = 0;
  #isStopped = true;
  #timer: NodeJS.Timeout | undefined;

  /** `onSpent` needs a free event loop. A thread that runs the script must poll `isSpent`. */
  constructor(budgetMs: number, onSpent: () => void) {
    this.#budgetMs = budgetMs;
    this.#onSpent = onSpent;
  }

  get elapsedMs(): number {
    const now = performance.now();
    return this.#elapsedMs + now - (this.#runningSince ?? now);
  }

  get isSpent(): boolean {
    return this.elapsedMs >= this.#budgetMs;
  }

  start(): void {
    this.#isStopped = false;
    this.#update();
  }

  pause(): void {
    this.#pauseDepth++;
    this.#update();
  }

  resume(): void {
    this.#pauseDepth = Math.max(0, this.#pauseDepth - 1);
    this.#update();
  }

  stop(): void {
    this.#isStopped = true;
    this.#update();
  }

  #update(): void {
    clearTimeout(this.#timer);
    this.#elapsedMs = this.elapsedMs;
    this.#runningSince = undefined;
    if (this.#isStopped || this.#pauseDepth > 0) return;
    this.#runningSince = performance.now();
    this.#timer = setTimeout(this.#onSpent, Math.max(0, this.#budgetMs - this.#elapsedMs));
  }
}
