import type { LifecycleLog } from "./lifecycle-log.ts";

/** The schemes of links that open the application, as they begin on a command line. */
export const deepLinkPrefixes = ["morvintStudio://", "morvint://", "velkrinStudio://"] as const;

export function findDeepLinkArgument(args: readonly string[]): string | undefined {
  return args.find(isDeepLink);
}

function isDeepLink(argument: string): boolean {
  // Browsers write the scheme in lower case.
  const lowerCase = argument.toLowerCase();
  return deepLinkPrefixes.some((prefix) => lowerCase.startsWith(prefix.toLowerCase()));
}

/** Starts the application without a window, as the system does at a login. */
export const backgroundArgument = "--background";

/** Remembers that the user reopened the application while it was quitting. */
export class QuitRelaunchRequest {
  #pending: { deepLinkUrl: string | undefined } | null = null;

  /** True only for the first request; the first link of any of them is kept. */
  request({ deepLinkUrl }: { deepLinkUrl?: string }): boolean {
    const isFirst = this.#pending === null;
    this.#pending ??= { deepLinkUrl: undefined };
    this.#pending.deepLinkUrl ||= deepLinkUrl;
    return isFirst;
  }

  /** The command line of the next start; null when none was asked for. */
  takeArguments(currentArgs: readonly string[]): string[] | null {
    const pending = this.#pending;
    this.#pending = null;
    if (!pending) return null;
    // Whoever asks for the start waits for a window.
    const args = currentArgs.filter(
      (argument) => argument !== backgroundArgument && !isDeepLink(argument),
    );
    return pending.deepLinkUrl ? [...args, pending.deepLinkUrl] : args;
  }
}

/** What this process was asked for; requests may ask for a new start too. */
export const quitRelaunchRequest = new QuitRelaunchRequest();

/**
 * The before-quit handler that holds the quit while `cleanup` runs, for `timeoutMs` at most, and
 * then quits once. A failed clean-up never keeps the application from quitting.
 */
export function createQuitCleanupHandler(options: {
  quit(): void;
  cleanup(): Promise<void>;
  timeoutMs?: number;
}): (event: { preventDefault(): void }) => void {
  const { quit, cleanup, timeoutMs = 2_000 } = options;
  let state: "idle" | "cleaning" | "resumed" = "idle";
  const resume = () => {
    if (state === "resumed") return;
    state = "resumed";
    quit();
  };
  return (event) => {
    if (state === "resumed") return;
    event.preventDefault();
    if (state === "cleaning") return;
    state = "cleaning";
    const timer = setTimeout(resume, timeoutMs);
    const done = () => {
      clearTimeout(timer);
      resume();
    };
    cleanup().then(done, done);
  };
}

/** Something that has to end in order before the application quits. */
export interface CleanupStep {
  name: string;
  run(): Promise<void> | void;
}

/** Runs all steps at the same time; fails as soon as one of them does. */
export async function runCleanupSteps(
  steps: readonly CleanupStep[],
  log: LifecycleLog,
): Promise<void> {
  await Promise.all(steps.map((step) => runCleanupStep(step, log)));
}

async function runCleanupStep({ name, run }: CleanupStep, log: LifecycleLog): Promise<void> {
  const started = performance.now();
  const settled = (outcome: "fulfilled" | "rejected", error?: string) =>
    log("cleanup:settled", {
      name,
      durationMs: Math.round(performance.now() - started),
      outcome,
      ...(error !== undefined && { error }),
    });
  log("cleanup:start", { name });
  try {
    await run();
    settled("fulfilled");
  } catch (error) {
    settled("rejected", error instanceof Error ? error.message : String(error));
    throw error;
  }
}
