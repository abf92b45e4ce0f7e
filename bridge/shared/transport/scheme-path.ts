/**
 * A window page loads what the host's own URL schemes serve as paths of its own origin, since
 * browsers know no such schemes: "velkrin-studio-file://file/3/a.webm" is found at
 * "/velkrin-studio-file/file/3/a.webm". Any other URL stays as it is.
 */
export function toPagePath(url: string): string {
  return url.replace(/^(velkrin-studio-(?:media|file)):\/\//, "/$1/");
}
