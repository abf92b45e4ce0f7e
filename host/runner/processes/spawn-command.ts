export interface CommandLine {
  command: string;
  args: string[];
}

/** On Windows these are scripts, which only the command interpreter can run. */
const scriptCommands = new Set(["npm", "npx", "pnpm", "yarn"]);

/** What to hand to the process launcher. Only Windows needs anything changed. */
export function resolveSpawnCommand(
  command: string,
  args: string[],
  platform: NodeJS.Platform = process.platform,
  comSpec: string = process.env.ComSpec ?? "cmd.exe",
): CommandLine {
  const file = scriptCommands.has(command) ? `${command}.cmd` : command;
  if (platform !== "win32" || !/\.(cmd|bat)$/i.test(file)) return { command, args };
  return { command: comSpec, args: ["/d", "/s", "/c", [file, ...args].map(quoteForCmd).join(" ")] };
}

function quoteForCmd(piece: string): string {
  if (/[%\r\n]/.test(piece))
    throw new Error(
      `Cannot pass argument through cmd.exe: '%' and newlines are not escapable in a command string. Received: ${JSON.stringify(piece)}`,
    );
  return /^[^\s"&|<>^!()]+$/.test(piece) ? piece : `"${piece.replaceAll('"', '""')}"`;
}

export function formatCommandLine(command: string, args: readonly string[]): string {
  return [command, ...args].join(" ");
}
