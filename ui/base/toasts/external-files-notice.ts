import { nameSome } from "#bridge/shared/name-some.ts";
import { getTelemetry } from "../telemetry/telemetry.ts";
import { showError, showWarning } from "./toasts.tsx";
import { phrase } from "../translations/translator.ts";

interface ExternalFiles {
  /** Relative to the project. */
  files: string[];
  /** Why they could not be committed. */
  error?: string;
}

/** Tells of files that others than the answer have changed, and that went into its commit. */
export function showExternalFilesCommitNotice({ files: changed, error }: ExternalFiles): void {
  // Whoever copies hundreds of pictures into the folder would get a toast higher than the window.
  const files = nameSome(changed);
  if (error) {
    showError(phrase("home:base.toasts.errorCommittingFilesChanged", { files, error }));
    getTelemetry().capture("extra-files:error");
  } else {
    showWarning(phrase("home:base.toasts.otherFilesCommitted", { files }));
    getTelemetry().capture("extra-files:warning");
  }
}
