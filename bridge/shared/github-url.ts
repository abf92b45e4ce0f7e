export const gitHubRepoUrl = (fullName: string) => `https://github.com/${fullName}`;

/**
 * Reads both "https://github.com/owner/repo.git" and "git@github.com:owner/repo.git", also as a browser
 * shows it, with "?tab=readme-ov-file" or "#readme".
 */
export function parseGitHubUrl(url: string): { owner: string; repo: string } | null {
  const address = url.trim().replace(/[?#].*$/, "");
  const [, owner, repo] =
    /(?<![\w-])github\.com[:/]([^/]+)\/([^/]+?)(?:\.git)?\/?$/i.exec(address) ?? [];
  return owner && repo ? { owner, repo } : null;
}
