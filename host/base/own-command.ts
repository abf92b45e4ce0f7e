/** How this application was started, without its own arguments. */
export const ownCommand = [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];

/** With which environment it was started. Since then the host has changed its own, such as its search path. */
export const ownEnvironment: NodeJS.ProcessEnv = { ...process.env };

/**
 * Given by what starts the application on Windows without a terminal: the system has then opened one
 * for it, which the application leaves by starting again.
 */
export const leavesConsole = "--leave-console";
