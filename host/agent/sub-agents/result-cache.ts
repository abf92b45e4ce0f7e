import { hash } from "node:crypto";

const capacity = 200;

/** The results of fast roles, for as long as nothing can have changed the app that they are about. */
class SubAgentResultCache {
  /** The least recently used first. */
  readonly #entries = new Map<string, string>();
  readonly #revisionsByApp = new Map<number, number>();

  /** Taken before a run, so that a result that an edit has overtaken is never found. */
  keyOf(appId: number, role: string, description: string, context = ""): string {
    const revision = this.#revisionsByApp.get(appId) ?? 0;
    return hash("sha256", [appId, revision, role, description, context].join("\0"));
  }

  invalidateApp(appId: number): void {
    this.#revisionsByApp.set(appId, (this.#revisionsByApp.get(appId) ?? 0) + 1);
  }

  get(key: string): string | undefined {
    const value = this.#entries.get(key);
    if (value !== undefined) this.set(key, value);
    return value;
  }

  set(key: string, value: string): void {
    this.#entries.delete(key);
    this.#entries.set(key, value);
    const [oldest] = this.#entries.keys();
    if (oldest && this.#entries.size > capacity) this.#entries.delete(oldest);
  }
}

export const subAgentResultCache = new SubAgentResultCache();
