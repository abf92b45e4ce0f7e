// What a person has to install on macOS and Windows, where we install no programs.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

const oldestNode = 24;

const macBrowsers = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"];

const systems = {
  darwin: {
    node: "With Homebrew, run: brew install node\nWithout it, take the installer from https://nodejs.org",
    git: "Run: xcode-select --install",
    browser: "With Homebrew, run: brew install --cask google-chrome",
    // A new Mac has a program of this name, which only offers to install git.
    hasGit: () => spawnSync("git", ["--version"]).status === 0,
    hasBrowser: () =>
      ["/", homedir()].some((folder) =>
        macBrowsers.some((name) => existsSync(join(folder, "Applications", `${name}.app`))),
      ),
  },
  win32: {
    node: "Run: winget install OpenJS.NodeJS.LTS",
    git: "Run: winget install Git.Git",
    hasGit: () =>
      process.env.PATH.split(delimiter).some((folder) => existsSync(join(folder, "git.exe"))),
    // Windows comes with one.
    hasBrowser: () => true,
  },
};

const again = "Then start it again, in a new terminal.";

/** Each returns what to tell the user; null when nothing is wrong. */
export function describeOldNode() {
  if (Number.parseInt(process.versions.node) >= oldestNode) return null;
  const install =
    versionManagerCommands() ??
    systems[process.platform]?.node ??
    "Take it from https://nodejs.org";
  return `Morvint Studio needs Node ${oldestNode} or newer; this is ${process.version}.\n${install}\n${again}`;
}

/** Where nvm is in use, its Node comes before any that is installed beside it. */
function versionManagerCommands() {
  const { NVM_BIN, NVM_HOME } = process.env;
  if (NVM_BIN) return `Run: nvm install ${oldestNode} && nvm alias default ${oldestNode}`;
  // The nvm for Windows is another program.
  return NVM_HOME ? `Run: nvm install ${oldestNode}\nThen run: nvm use ${oldestNode}` : null;
}

export function describeMissingProgram() {
  const system = systems[process.platform];
  if (system && !system.hasGit())
    return `Morvint Studio needs git, which is not installed.\n${system.git}\n${again}`;
  if (system && !process.env.MORVINT_BROWSER && !system.hasBrowser())
    return `Morvint Studio needs Chrome, Chromium, Edge or Brave to draw its windows.\n${system.browser}\n${again}`;
  return null;
}
