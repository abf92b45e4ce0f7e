import { conflictError, errorMessage } from "#bridge/shared/errors.ts";

/** Runs a change of the database; `message` tells people that another row has the value already. */
export function withUniqueValue<T>(column: string, message: string, change: () => T): T {
  try {
    return change();
  } catch (error) {
    if (!errorMessage(error).includes(`UNIQUE constraint failed: ${column}`)) throw error;
    throw conflictError(message, error);
  }
}
