/*
 * Checks which addresses parseGitHubUrl takes for a repository, and which give null.
 */
import { expect, test } from "vitest";
import { parseGitHubUrl } from "./github-url.ts";

// A path below the repository gives null, and so does notgithub.com.
test.each([
  ["git@github.com:ada/next.js.git", { owner: "ada", repo: "next.js" }],
  [" https://github.com/ada/shop/ ", { owner: "ada", repo: "shop" }],
  ["https://github.com/ada/shop?tab=readme-ov-file#install", { owner: "ada", repo: "shop" }],
  ["https://github.com/ada/shop/tree/main", null],
  ["https://notgithub.com/ada/shop", null],
])("%s names %j", (url, repository) => {
  expect(parseGitHubUrl(url)).toEqual(repository);
});
