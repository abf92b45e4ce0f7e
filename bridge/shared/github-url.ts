export const gitHubRepoUrl = (fullName: string) => `https://github.com/${fullName}`;

/** Reads both "https://github.com/owner/repo.git" and "git@github.com:owner/repo.git". */
export function parseGitHubUrl(url: string): { owner: string; repo: string } | null {
  const [, owner, repo] = /github\.com[:/]([^/]+)\/([^/]+?)(?:\.git)?\/?$/.exec(url.trim()) ?? [];
  return owner && repo ? { owner, repo } : null;
}
