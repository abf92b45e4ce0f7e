import { truncateToUtf8Bytes } from "#bridge/shared/utf8.ts";

const truncationNote =
  "\n\n[Output truncated at 64 KiB. Narrow the request with a path, line range, or smaller commit count.]";
const maxTextBytes = 64 * 1024 - truncationNote.length;

/** At most 64 KiB, including the note that ends a truncated text. */
export interface BoundedGitOutput {
  content: string;
  truncated: boolean;
}

export function boundOutput(text: string, wasTruncated = false): BoundedGitOutput {
  const hadNote = text.endsWith(truncationNote);
  const whole = hadNote ? text.slice(0, -truncationNote.length) : text;
  const kept = truncateToUtf8Bytes(whole, maxTextBytes, "");
  const truncated = wasTruncated || hadNote || kept.length < whole.length;
  return { content: truncated ? kept + truncationNote : kept, truncated };
}

/** Joins the parts that are not empty with a blank line. */
export function joinOutputs(parts: string[], wasTruncated: boolean): BoundedGitOutput {
  return boundOutput(parts.filter(Boolean).join("\n\n"), wasTruncated);
}
