import { Status } from "#ui/kit/status.tsx";
import type { GitHubOps } from "./use-github-ops.ts";

interface ConnectionNoteProps {
  connection: GitHubOps["connection"];
  loading: string;
  unavailable: string;
}

/** Says why the controls are disabled while the window does not know the app's state. */
export function ConnectionNote({ connection, loading, unavailable }: ConnectionNoteProps) {
  if (connection === "ready") return null;
  if (connection === "connecting") return <Status variant="busy">{loading}</Status>;
  return <Status variant="warn">{unavailable}</Status>;
}
