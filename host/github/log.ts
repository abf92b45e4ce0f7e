/*
 * One logger for the GitHub code, under the scope "github_handlers".
 */
import { createLogger } from "#host/base/logging.ts";

export const log = createLogger("github_handlers");
