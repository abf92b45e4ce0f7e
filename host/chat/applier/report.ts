import { errorMessage } from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { createLogger } from "#host/base/logging.ts";

export const logger = createLogger("response_processor");

/** What went wrong while an answer was applied, without stopping it. */
export class ApplyReport {
  /** What the install warned of; shown as toasts and not stored in the message. */
  readonly warningMessages = new Set<string>();
  readonly #tags = { warning: [] as string[], error: [] as string[] };

  add(type: "warning" | "error", message: string, details: unknown): void {
    this.#tags[type].push(formatResponseTag("output", { type, message }, errorMessage(details)));
  }

  /** Runs a step whose failure becomes an entry. Returns whether it has succeeded. */
  async attempt(
    type: "warning" | "error",
    text: string | ((error: unknown) => string),
    step: () => Promise<unknown>,
  ): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      const message = typeof text === "string" ? text : text(error);
      logger.warn(message, error);
      this.add(type, message, error);
      return false;
    }
  }

  /** The entries as output tags, warnings first. */
  format(): string {
    return [...this.#tags.warning, ...this.#tags.error].join("\n");
  }
}
