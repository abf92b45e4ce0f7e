import { useState } from "react";
import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";

/** Forgets a picture that fails to load, so that something else can stand in; a new one is tried. */
export function useLoadablePicture(url: string | null | undefined) {
  const [failed, setFailed] = useState<string | null>(null);
  return {
    /** Absent while there is nothing to show. */
    src: url && url !== failed ? toPagePath(url) : undefined,
    onError: () => setFailed(url ?? null),
  };
}
