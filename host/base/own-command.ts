/** How this application was started, without its own arguments. */
export const ownCommand = [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];

/**
 * Given by what starts the application on Windows without a terminal: the system has then opened one
 * for it, which the application leaves by starting again.
 */
export const leavesConsole = "--leave-console";
