import { getTelemetry } from "../telemetry/telemetry.ts";
import { showError, showWarning } from "./toasts.tsx";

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
      `Error committing files ${files.join(", ")} changed outside of Morvint Studio: ${error}`,
    );
    getTelemetry().capture("extra-files:error");
  } else {
    showWarning(
      `Files changed outside of Morvint Studio have automatically been committed:\n\n${files.join("\n")}`,
    );
    getTelemetry().capture("extra-files:warning");
  }
}
