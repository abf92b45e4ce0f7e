/** False also when either text is no version. Two prereleases of one version count as equal. */
export function isVersionAtLeast(version: string, minimum: string): boolean {
  const [a, b] = [parse(version), parse(minimum)];
  if (!a || !b) return false;
  const difference = a.major - b.major || a.minor - b.minor || a.patch - b.patch;
  return difference === 0 ? !a.isPrerelease || b.isPrerelease : difference > 0;
}

function parse(text: string) {
  const match = /^v?(\d+)\.(\d+)\.(\d+)(-[\da-z.-]+)?/i.exec(text.trim());
  if (!match) return null;
  const [, major, minor, patch, prerelease] = match;
  return {
    major: Number(major),
    minor: Number(minor),
    patch: Number(patch),
    isPrerelease: prerelease !== undefined,
  };
}
