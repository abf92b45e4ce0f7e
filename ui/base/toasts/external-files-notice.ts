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
export function showExternalFilesCommitNotice({ files, error }: ExternalFiles): void {
  if (error) {
    showError(
      phrase("home:base.toasts.errorCommittingFilesChanged", { files: files.join(", "), error }),
    );
    getTelemetry().capture("extra-files:error");
  } else {
    showWarning(phrase("home:base.toasts.otherFilesCommitted", { files: files.join("\n") }));
    getTelemetry().capture("extra-files:warning");
  }
}
