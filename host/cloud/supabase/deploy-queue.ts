const maxConcurrentBundles = 4;

/** A bundle only uploads a function; an activation changes what the project serves. */
type DeployKind = "bundle" | "activation";

/** Starts a project's deploys in the order of arrival: bundles side by side, an activation alone. */
export class SupabaseFunctionDeployQueue {
  readonly #waiting: { kind: DeployKind; start: () => void }[] = [];
  readonly #running = { bundle: 0, activation: 0 };

  async run<T>(kind: DeployKind, deploy: () => Promise<T>): Promise<T> {
    await new Promise<void>((start) => {
      this.#waiting.push({ kind, start });
      this.#admit();
    });
    try {
      return await deploy();
    } finally {
      this.#running[kind]--;
      this.#admit();
    }
  }

  #admit(): void {
    for (let next = this.#waiting[0]; next && this.#canStart(next.kind); next = this.#waiting[0]) {
      this.#waiting.shift();
      this.#running[next.kind]++;
      next.start();
    }
  }

  #canStart(kind: DeployKind): boolean {
    const { bundle, activation } = this.#running;
    return activation === 0 && (kind === "bundle" ? bundle < maxConcurrentBundles : bundle === 0);
  }
}
