import { getTelemetry } from "../telemetry/telemetry.ts";
import { showError, showWarning } from "./toasts.tsx";
import { phrase } from "../translations/translator.ts";

interface ExternalFiles {
  /** Relative to the project. */
  files: string[];
  /** Why they could not be committed. */
  error?: string;
}

/** Tells of files that changed outside of the application and went into a commit of their own. */
export function showExternalFilesCommitNotice({ files, error }: ExternalFiles): void {
  if (error) {
    showError(
      phrase("home:base.toasts.errorCommittingFilesChanged", { files: files.join(", "), error }),
    );
    getTelemetry().capture("extra-files:error");
  } else {
    showWarning(phrase("home:base.toasts.filesChangedOutsideMorvint", { files: files.join("\n") }));
    getTelemetry().capture("extra-files:warning");
  }
}
